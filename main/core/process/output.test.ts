/*
 * Runs made-up program output through the line reader, then calls the redaction directly. The
 * values remembered at the top, and those that single tests add, stay known to the tests that
 * follow, so a new value must not occur by chance in another test's text.
 */
import { expect, test } from 'vitest'
import { readOutput } from './output'
import { redact, redactBytes, redactedInTurns, remember } from './redact'

const KEY = '-----BEGIN KEY-----\nline one of it\nline two of it\n-----END KEY-----\n'
remember('TOKEN', 'tok-12345678')
remember('LONGER', 'tok-12345678-and-more')
remember('KEY', KEY)

function read(...pieces: string[]) {
  const lines: string[] = []
  const shown: string[] = []
  const partials: string[] = []
  const reader = readOutput({
    line: text => lines.push(text),
    shown: text => shown.push(text),
    partial: text => partials.push(text),
  })
  for (const piece of pieces) reader.take(piece)
  return { text: reader.end(), lines, shown, partials }
}

test('whatever the pieces, code gets the plain text and people get it without secrets', () => {
  // A colour change splits the first secret, which can be found only once the sequences are gone.
  // The lines end in all three ways: with both characters, a line feed or a lone carriage return.
  const output = `say tok-\x1b[1;32m12345678\x1b[0m\r\n\x1b]0;title\x07a tok-12345678-and-more\r\n\r\n${KEY}tok-12345678-a\r\x1bMlast tok-123`
  const lines = ['say tok-12345678', 'a tok-12345678-and-more', '', ...KEY.trim().split('\n')]
  lines.push('tok-12345678-a', 'last tok-123')
  const shown = [
    'say [redacted TOKEN]',
    'a [redacted LONGER]',
    '',
    '[redacted KEY]',
    '[redacted TOKEN]-a',
    'last tok-123',
  ]
  for (let first = 0; first <= output.length; first++) {
    // Two cuts make three pieces; the middle one is empty, one character or nine long, or takes
    // all the rest.
    for (const second of [first, first + 1, first + 9, output.length]) {
      const got = read(output.slice(0, first), output.slice(first, second), output.slice(second))
      expect(got.lines, `cut at ${first} and ${second}`).toEqual(lines)
      expect(got.text).toBe(lines.join('\n'))
      expect(got.shown).toEqual(shown)
      expect(got.partials.join('')).not.toContain('title')
      expect(got.partials.join('')).not.toContain('\x1b')
    }
  }
})

test('what never becomes a terminal sequence stays readable, and is not held for ever', () => {
  expect(read('a\x1b', 'b\x1b[1').text).toBe('a\x1bb\x1b[1')
  // These 13,000 characters pass the limit of 8192 for an open sequence, so they are let go as
  // text, and only the two opening characters are lost.
  const { partials, text } = read('\x1b]', 'never closed '.repeat(1000), 'x')
  expect(partials[0]).toMatch(/^never closed /)
  expect(text).toBe(`${'never closed '.repeat(1000)}x`)
})

test('keeps the later part of an output without end, and no part of a secret', () => {
  // Dots, secret and line feed make exactly 2 ** 20 characters, so the 129th piece passes the
  // limit of 2 ** 27. The middle then lies within a line, and the cut moves on to its end.
  const piece = `${'.'.repeat(2 ** 20 - 13)}tok-12345678\n`
  const { take, end } = readOutput({})
  for (let i = 0; i < 130; i++) take(piece)
  const text = end()
  expect(text.length).toBeLessThan(2 ** 27)
  expect(text.startsWith('[earlier output dropped]\n')).toBe(true)
  expect(redact(text)).not.toContain('12345678')
})

test('lets go of a line that never ends', () => {
  const piece = '.'.repeat(2 ** 26)
  const lines: number[] = []
  const { take, end } = readOutput({ keep: false, line: text => lines.push(text.length) })
  for (let i = 0; i < 9; i++) take(piece)
  // Three pieces are pending by now, which is over the limit, so they are dropped and the first
  // line has length 0.
  take('\nnext')
  end()
  expect(lines).toEqual([expect.any(Number), 4])
})

test('redacts the longest value, under the name that it was given last', () => {
  remember('SHORT', 'seven-7')
  remember('OLD', 'renamed-value')
  remember('NEW', 'renamed-value')
  expect(redact('tok-12345678-and-more tok-12345678- seven-7 renamed-value')).toBe(
    '[redacted LONGER] [redacted TOKEN]- seven-7 [redacted NEW]',
  )
})

test('finds a key of several lines with other line ends, and as agents print it', () => {
  const bare = KEY.trim()
  expect(redact(`<${bare.replaceAll('\n', '\r\n')}>`)).not.toContain('line one')
  expect(redact(JSON.stringify({ bare }))).toBe('{"bare":"[redacted KEY]"}')
})

test('takes values of any size', () => {
  const large = Array.from({ length: 3 }, (_, i) => `${i}-certificate-`.repeat(20_000))
  for (const value of large) remember('CERTIFICATE', value)
  expect(redact(`a ${large[1]} b`)).toBe('a [redacted CERTIFICATE] b')
})

test('redacts bytes that are text, and leaves others alone', () => {
  const bytes = (text: string, ...end: number[]) => Uint8Array.from([...Buffer.from(text), ...end])
  expect(Buffer.from(redactBytes(bytes('é tok-12345678'))).toString()).toBe('é [redacted TOKEN]')
  // The byte 0xff never occurs in UTF-8, so the very same array comes back, token included.
  const picture = bytes('tok-12345678', 0xff)
  expect(redactBytes(picture)).toBe(picture)
})

test('a long text is redacted in pieces as it would be whole', async () => {
  const inTurns = async (content: Uint8Array | string) => {
    const pieces: Uint8Array[] = []
    for await (const piece of redactedInTurns(content)) pieces.push(piece)
    return Buffer.concat(pieces)
  }
  // Both the characters and the secrets lie across the ends of pieces.
  const text = `\ufeff${'é😀tok-12345678 '.repeat(150_000)}tok-1234`
  for (const content of [text, Buffer.from(text)]) {
    expect((await inTurns(content)).equals(Buffer.from(redact(text)))).toBe(true)
  }
  // The leading letter puts each surrogate pair at an odd offset, where a cut at an even one would
  // split it.
  const faces = `a${'😀'.repeat(600_000)}`
  expect((await inTurns(faces)).toString()).toBe(faces)
  // The byte that isn't UTF-8 comes last, yet the tokens before it must stay, so no redacted piece
  // may be handed out before the end is checked.
  const picture = Buffer.concat([Buffer.from(text), Buffer.from([0xff])])
  expect((await inTurns(picture)).equals(picture)).toBe(true)
})
