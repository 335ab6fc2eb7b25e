/*
 * Feeds handmade pages to `readPage` and checks the title, and in places the description, that
 * come back. The first table covers markup and charsets with the whole page in one piece. The
 * later tests split the body or make it fail midway, to pin when the end of the head is enough to
 * stop reading.
 */
import { expect, it } from 'vitest'
import { readPage } from './web-page'

/**
 * Latin-1 turns each `\x` escape into one byte, so a case can spell out UTF-8, legacy or truncated
 * bytes.
 */
const read = (html: string) => readPage([Buffer.from(html, 'latin1')], 'text/html')

// In `\xd7\x90\xd7\x91 \xd7` the last byte merely starts a two-byte UTF-8 letter, so the expected
// title drops it and the space before it.
it.each([
  ['named characters', '<title>Ren&eacute;e &ndash; you&rsquo;re invited</title>', 'Renée – you’re invited'],
  ['"<" in a title', '<title>Anna <3 Levi</title>', 'Anna <3 Levi'],
  ['"<" and ">" in an attribute', '<meta property="og:title" content="Anna <3 Levi ->">', 'Anna <3 Levi ->'],
  ['a tag in a comment', '<!-- <meta property=og:title content=Old> --><title>New</title>', 'New'],
  ['a tag in a script', '<script>"<title>Code</title>"</script><title>Party</title>', 'Party'],
  ['a second title', '<title>Party</title><svg><title>Icon</title></svg>', 'Party'],
  ['a character that is escaped twice', '<title>&amp;lt;</title>', '&lt;'],
  ['a legacy charset', '<meta charset=windows-1252><title>Ren\xe9e\x92s</title>', 'Renée’s'],
  ['a charset in a comment', '<!-- <meta charset=windows-1252> --><title>Ren\xc3\xa9e</title>', 'Renée'],
  ['an unknown charset (gives none)', '<meta charset=hebrew-9><title>\xf9\xec\xe5\xed</title>', undefined],
  ['a title truncated within a character', '<title>\xd7\x90\xd7\x91 \xd7</title>', 'אב'],
  ['a stray character of another charset', '<title>\x95 Party</title>', 'Party'],
  ['a title truncated within a character before "..."', '<title>\xd7\x90\xd7\x91\xf0\x9f\x8e...</title>', 'אב...'],
  ['a title truncated within a character before the site name', '<title>Ren\xc3 - Party</title>', 'Ren - Party'],
  ['an accented letter of another charset (gives none)', '<title>Zo\xeb & Tom</title>', undefined],
  ['nesting without end', `<title>Top</title>${'<b>'.repeat(5000)}<meta property=og:title content=Deep>`, 'Top'],
])('reads the title of a page with %s', async (_, html, title) => {
  expect((await read(html)).title).toBe(title)
})

it('makes do with the head of a page that breaks off', async () => {
  async function* page(head: string) {
    yield Buffer.from(head.padEnd(1024))
    // Thrown after the head was yielded, so the outcome turns on whether that piece held
    // `</head>`.
    throw new Error('aborted')
  }
  expect(await readPage(page('<head><title>Party</title></head>'), 'text/html')).toMatchObject({ title: 'Party' })
  await expect(readPage(page('<head><title>Party</title>'), 'text/html')).rejects.toThrow('aborted')
})

it.each([
  ['to the end of its head', 'og:title', '</head>', undefined],
  ['past a </header>', 'og:title', '</header>', 'More'],
  ['past a </head> in a comment', 'og:title', '<!-- </head> -->', 'More'],
  ['past a head without og:title', 'title', '</head>', 'More'],
])('reads a page %s', async (_, name, end, description) => {
  // The description sits in a second piece: `More` shows that reading went on, `undefined` that it
  // stopped at `</head>`.
  const pieces = [`<head><meta name=${name} content=Party>`.padEnd(1024) + end, '<meta name=description content=More>']
  expect(await readPage(pieces.map(Buffer.from), 'text/html')).toMatchObject({ title: 'Party', description })
})
