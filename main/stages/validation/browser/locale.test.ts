/*
 * Checks which tags count as a language, and that the address is read correctly through redirects,
 * endless pages and failed connections, against a local server that counts down the number in the
 * path.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { appLocale, htmlLang, localeOf } from './locale'

test.each([
  ['<html lang="pt-BR">', 'pt-BR'],
  ["<!-- <html> --><HTML class='a' LANG = de>", 'de'],
  ['<html xml:lang="fr">', null],
  ['<html lang="english">', null],
  ['<html><p lang="fr">', null],
])('%s is written in %s', (html, locale) => expect(htmlLang(html)).toBe(locale))

test('only language tags are languages', () => {
  // Each part after the first needs two to eight characters, so "en-a-b" fails like "en-".
  expect([' zh-Hant-TW ', 'en-', 'e', 'en-a-b', '', null, 7].map(localeOf)).toEqual([
    'zh-Hant-TW',
    ...Array(6).fill(null),
  ])
})

test('the language is that of the page to which the address leads, if it isn’t far', async () => {
  const server = createServer(({ url, headers }, response) => {
    const steps = Number(url!.slice(1))
    // `/3` takes three redirects and the page itself, just the four requests allowed. `/4` would
    // need a fifth, hence null.
    if (steps) return response.writeHead(302, { location: `/${steps - 1}` }).end()
    // Answering "it" also proves that no `accept-language` was sent, and that a 404 page still
    // counts.
    response.writeHead(404).write(`<html lang="${headers['accept-language'] ?? 'it'}">`)
    // Without an end.
    const more = setInterval(() => response.write(' '), 5)
    response.on('close', () => clearInterval(more))
  })
  onTestFinished(() => void server.close())
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  const { signal } = new AbortController()
  const locales = ['0', '3', '4'].map(path => appLocale(`http://127.0.0.1:${port}/${path}`, signal))
  expect(await Promise.all(locales)).toEqual(['it', 'it', null])
  expect(await appLocale('http://127.0.0.1:1', signal)).toBeNull()
  expect(await appLocale('ftp://127.0.0.1', signal)).toBeNull()
})
