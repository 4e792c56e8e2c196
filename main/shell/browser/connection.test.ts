/*
 * Follows messages through the binary form and back, through the debugging pipe with its sessions,
 * and from a page's text through parseFromPage(). Two PassThrough streams take the browser's
 * place: the test writes the answers into `output` itself.
 */
import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { parseFromPage } from '../bridge'
import { decode, encode } from './cbor'
import { connect } from './connection'

// The numbers lie around the points where the form changes: 23 fits into the first byte, 24 takes
// one more, 256 takes four, and 2 ** 31 is beyond a signed 32-bit number and goes as a double.
test.each([
  [{ text: 'é€😀 "quoted"\n', empty: '', list: [1, [], {}], nothing: null, yes: true, no: false }],
  [
    {
      numbers: [0, 23, 24, 255, 256, 65_535, 65_536, 2 ** 31 - 1, 2 ** 31, 2 ** 53, -1, -25, -(2 ** 31), 0.5],
    },
  ],
  [{ lengths: [23, 24, 255, 256, 65_535, 65_536].map(length => 'x'.repeat(length)) }],
  [{ bytes: Buffer.from([0, 1, 255]) }],
])('a message survives the way: %#', message => expect(decode(encode(message))).toEqual(message))

test('answers find their questions however the bytes arrive', async () => {
  const input = new PassThrough()
  const output = new PassThrough()
  const browser = connect(input, output)
  const heard: unknown[] = []
  const page = browser.session('page')
  page.on('Page.loadEventFired', event => heard.push(event.timestamp))

  const version = browser.send('Browser.getVersion')
  const failing = browser.send('Browser.close')
  const dropped = page.send('Page.reload')
  // Ids count up from 1 in the order of sending, so command 2 fails before 1 is answered, and 3
  // gets no answer: the detached session rejects it.
  const answers = [
    { method: 'Page.loadEventFired', params: { timestamp: 5 }, sessionId: 'page' },
    { method: 'Page.loadEventFired', params: { timestamp: 6 }, sessionId: 'unknown' },
    { id: 2, error: { message: 'No.' } },
    { id: 1, result: { product: 'x'.repeat(70_000) } },
    { method: 'Target.detachedFromTarget', params: { sessionId: 'page' } },
  ]
  const bytes = Buffer.concat(answers.map(encode))
  // The first two cuts leave less than the 7 bytes that tell a message's length.
  const cuts = [1, 6, 7, 8, 90, 200, 300, 301, 60_000, bytes.length]
  for (const [index, end] of cuts.entries()) output.write(bytes.subarray(cuts[index - 1] ?? 0, end))

  await expect(dropped).rejects.toThrow('Page.reload: the page is gone.')
  await expect(failing).rejects.toThrow('Browser.close: No.')
  expect((await version).product).toHaveLength(70_000)
  expect(heard).toEqual([5])

  const unanswered = browser.send('Browser.getVersion')
  output.destroy()
  await expect(unanswered).rejects.toThrow('the browser is gone')
  await expect(browser.send('Browser.close')).rejects.toThrow('the browser is gone')
})

// The last text has args with a length but no map(), which the bridge calls on them.
test.each([
  ['{"id":1,"channel":"a","args":[]}', true],
  ['{"channel":"a","args":[null],"absent":[0]}', true],
  ['not JSON', false],
  ['null', false],
  ['{"id":"1","channel":"a","args":[]}', false],
  ['{"id":1,"channel":["a"],"args":[]}', false],
  ['{"id":1,"channel":"a"}', false],
  ['{"id":1,"channel":"a","args":{"length":1e9}}', false],
])('%s from a page is a message: %s', (text, good) => expect(parseFromPage(text) !== null).toBe(good))
