import { setImmediate } from 'node:timers/promises'

/** A page's metadata for link previews. */
export interface PageSummary {
  title?: string
  description?: string
  /** Image URLs as in the page, possibly relative. */
  images: string[]
}

/** The parser's work on a tag grows with its depth, so a page that only nests would take quadratic time. */
const MAX_DEPTH = 512
/** Parsing yields to the event loop after this many characters. */
const SLICE_LENGTH = 16 * 1024

/** Reads the title and meta tags. Pages are untrusted, so this takes linear time at worst. */
export async function readPage(bytes: Uint8Array, contentType: string, signal?: AbortSignal): Promise<PageSummary> {
  const { Parser } = await import('htmlparser2')
  const facts = new Map<string, string>()
  const images: string[] = []
  const keepFirst = (name: string, value: string) => facts.has(name) || facts.set(name, value)
  let depth = 0
  let text = ''

  const parser = new Parser({
    onopentag(tag, { property, name = '', content }) {
      text = ''
      if (++depth > MAX_DEPTH) parser.pause()
      if (tag !== 'meta' || !content) return
      const fact = (property ?? name).toLowerCase()
      if (/^(og|twitter):image(:url|:src)?$/.test(fact)) images.push(asShown(content))
      else keepFirst(fact, content)
    },
    ontext(piece) {
      text += piece
    },
    onclosetag(tag) {
      depth--
      if (tag === 'title' && text) keepFirst('title', text)
    },
  })
  const html = decode(bytes, contentType)
  for (let start = 0; start < html.length; start += SLICE_LENGTH) {
    parser.write(html.slice(start, start + SLICE_LENGTH))
    await setImmediate(undefined, { signal })
  }
  parser.end()

  const firstOf = (...names: string[]) => names.map(name => legible(asShown(facts.get(name) ?? ''))).find(Boolean)
  return {
    title: firstOf('og:title', 'twitter:title', 'title'),
    description: firstOf('og:description', 'twitter:description', 'description'),
    images,
  }
}

function decode(bytes: Uint8Array, contentType: string): string {
  const start = Buffer.from(bytes.subarray(0, 1024)).toString('latin1')
  const charset = /charset=["']?([\w-]+)/i.exec(`${contentType} ${start.replace(/<!--.*?(-->|$)/gs, '')}`)?.[1]
  try {
    // Unless it is streaming, Node 20 reads windows-1252 as Latin-1, which has no curly quotes or dashes
    return new TextDecoder(charset).decode(bytes, { stream: true })
  } catch {
    return new TextDecoder().decode(bytes)
  }
}

const MAX_LENGTH = 1000

/** Collapses whitespace and truncates. */
function asShown(text: string): string {
  const tidy = text
    .slice(0, 10 * MAX_LENGTH)
    .replace(/\s+/g, ' ')
    .trim()
  return [...tidy].slice(0, MAX_LENGTH).join('')
}

/**
 * Empty for text in a charset that is unknown here: phones read only UTF-8 and UTF-16. A single replacement character at
 * the end is a letter that the page has cut in two.
 */
function legible(text: string): string {
  const whole = text.replace(/ ?\ufffd$/, '')
  return whole.includes('\ufffd') ? '' : whole
}
