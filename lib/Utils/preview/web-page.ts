import { setImmediate as yieldToEventLoop } from 'node:timers/promises'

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
/** A page's metadata is near its beginning. */
const PAGE_LIMIT = 1024 * 1024
const CHARSET_SCAN_LENGTH = 1024

type Bytes = AsyncIterable<Uint8Array> | Iterable<Uint8Array>

/**
 * Reads the title and meta tags, up to the end of the head if that has an `og:title`. Pages are untrusted, so
 * this takes linear time at worst.
 */
export async function readPage(body: Bytes, contentType: string): Promise<PageSummary> {
  const { Parser } = await import('htmlparser2')
  const metadata = new Map<string, string>()
  const images: string[] = []
  const keepFirst = (name: string, value: string) => metadata.has(name) || metadata.set(name, value)
  let depth = 0
  let text = ''
  let isHeadClosed = false
  let isComplete = false

  const parser = new Parser({
    onopentag(tag, { property, name = '', content }) {
      text = ''
      if (++depth > MAX_DEPTH) parser.pause()
      if (tag !== 'meta' || !content) return
      const key = (property ?? name).toLowerCase()
      if (/^(og|twitter):image(:url|:src)?$/.test(key)) images.push(normalizeText(content))
      else keepFirst(key, content)
    },
    ontext(piece) {
      text += piece
    },
    onclosetag(tag) {
      depth--
      if (tag === 'title' && text) keepFirst('title', text)
      if (tag !== 'head') return
      isHeadClosed = true
      isComplete = metadata.has('og:title')
    },
  })
  try {
    for await (const html of decode(body, contentType)) {
      for (let start = 0; start < html.length; start += SLICE_LENGTH) {
        parser.write(html.slice(start, start + SLICE_LENGTH))
        await yieldToEventLoop()
      }
      if (isComplete) break
    }
  } catch (error) {
    // On a slow link the head may be all that arrives in time
    if (!isHeadClosed) throw error
  }
  parser.end()

  const firstOf = (...names: string[]) =>
    names.map(name => repairText(normalizeText(metadata.get(name) ?? ''))).find(Boolean)
  return {
    title: firstOf('og:title', 'twitter:title', 'title'),
    description: firstOf('og:description', 'twitter:description', 'description'),
    images,
  }
}

/** Decodes a page while it arrives. If its header names no charset, its beginning may. */
async function* decode(body: Bytes, contentType: string): AsyncGenerator<string> {
  let decoder: ReturnType<typeof decoderFor> | undefined
  let buffered = Buffer.alloc(0)
  let length = 0
  for await (const piece of body) {
    buffered = Buffer.concat([buffered, piece])
    length += piece.length
    if (length < CHARSET_SCAN_LENGTH) continue
    decoder ??= decoderFor(buffered, contentType)
    // Unless it is streaming, Node 20 reads windows-1252 as Latin-1, which has no curly quotes or dashes
    yield decoder.decode(buffered, { stream: true })
    buffered = Buffer.alloc(0)
    if (length >= PAGE_LIMIT) return
  }
  if (!decoder) yield decoderFor(buffered, contentType).decode(buffered, { stream: true })
}

function decoderFor(page: Uint8Array, contentType: string) {
  const start = Buffer.from(page.subarray(0, CHARSET_SCAN_LENGTH)).toString('latin1')
  const charset = /charset=["']?([\w-]+)/i.exec(`${contentType} ${start.replace(/<!--.*?(-->|$)/gs, '')}`)?.[1]
  try {
    return new TextDecoder(charset)
  } catch {
    return new TextDecoder()
  }
}

const MAX_LENGTH = 1000

/** Collapses whitespace and truncates. */
function normalizeText(text: string): string {
  const tidy = text
    .slice(0, 10 * MAX_LENGTH)
    .replace(/\s+/g, ' ')
    .trim()
  return [...tidy].slice(0, MAX_LENGTH).join('')
}

/**
 * A replacement character (U+FFFD) at the end, or before "..." or "- Site", is left of a multi-byte character that the
 * page has cut. Elsewhere, beside a Latin letter, it stands for an accented one in an unknown charset.
 */
const TRUNCATED_CHARACTER = / ?\ufffd(?=$|\.{3}|\u2026| [-|\u2013\u2014] )| ?(?<![a-z])\ufffd(?![a-z])/i

/** Empty for text in a charset that is unknown here: phones read only UTF-8 and UTF-16. */
function repairText(text: string): string {
  const whole = text.replace(TRUNCATED_CHARACTER, '').trim()
  return whole.includes('\ufffd') ? '' : whole
}
