/** What a page says of itself to those who link to it. */
export interface PageSummary {
  title?: string
  description?: string
  /** Addresses as the page gives them, maybe relative to it. */
  images: string[]
}

/** Reads the head of a page. Pages come from anyone, so every step takes time in proportion to the page at worst. */
export function readPage(bytes: Uint8Array, contentType: string): PageSummary {
  const facts = new Map<string, string>()
  const images: string[] = []
  for (const element of decode(bytes, contentType).split('<')) {
    const title = /^title(?:\s[^>]*)?>(.*)/is.exec(element)?.[1]
    if (title) keepFirst(facts, 'title', title)
    if (!/^meta\s/i.test(element)) continue

    const attributes = new Map<string, string>()
    for (const [, name = '', ...values] of element.matchAll(ATTRIBUTE)) {
      keepFirst(attributes, name.toLowerCase(), values.find(value => value !== undefined) ?? '')
    }
    const name = (attributes.get('property') ?? attributes.get('name') ?? '').toLowerCase()
    const content = attributes.get('content')
    if (content && /^(og|twitter):image(:url|:src)?$/.test(name)) images.push(readText(content))
    else if (content) keepFirst(facts, name, content)
  }

  const firstOf = (...names: string[]) => names.map(name => readText(facts.get(name) ?? '')).find(Boolean)
  return {
    title: firstOf('og:title', 'twitter:title', 'title'),
    description: firstOf('og:description', 'twitter:description', 'description'),
    images,
  }
}

const ATTRIBUTE = /(?<![\w:-])([\w:-]{1,40})\s{0,9}=\s{0,9}(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/g

const keepFirst = (map: Map<string, string>, key: string, value: string) => map.has(key) || map.set(key, value)

function decode(bytes: Uint8Array, contentType: string): string {
  const start = Buffer.from(bytes.subarray(0, 1024)).toString('latin1')
  const charset = /charset=["']?([\w-]+)/i.exec(`${contentType} ${start}`)?.[1]
  try {
    return new TextDecoder(charset).decode(bytes)
  } catch {
    return new TextDecoder().decode(bytes)
  }
}

const NAMED = new Map([
  ['amp', '&'],
  ['lt', '<'],
  ['gt', '>'],
  ['quot', '"'],
  ['apos', "'"],
  ['nbsp', ' '],
])
const MAX_LENGTH = 1000

/** Text as it is shown: characters for their names and numbers, single blanks, and not without end. */
function readText(html: string): string {
  // One character takes at most ten
  const text = html
    .slice(0, 10 * MAX_LENGTH)
    .replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|([a-z]{2,6}));/gi, (whole, decimal, hex, name) => {
      if (name) return NAMED.get(name.toLowerCase()) ?? whole
      const code = decimal ? Number(decimal) : Number.parseInt(hex, 16)
      return code <= 0x10ffff ? String.fromCodePoint(code) : whole
    })
  return [...text.replace(/\s+/g, ' ').trim()].slice(0, MAX_LENGTH).join('')
}
