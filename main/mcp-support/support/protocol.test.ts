import { describe, expect, test } from 'vitest'
import { normalizeCode } from '../../../common/support'
import { parseServerFrame, tunnelUrl } from './protocol'
import { generateCode, hashCode } from './support-code'

describe('the support code', () => {
  test.each([
    ['plv-abcd-2345', 'ABCD2345'],
    ['PLVABCD2345', 'ABCD2345'],
    [' abcd 2345 ', 'ABCD2345'],
    ['PLVABCDE', 'PLVABCDE'],
    ['ABCD2341', null],
    ['PLV-ABCD-234', null],
    [undefined, null],
  ])('%j is %j', (typed, body) => {
    expect(normalizeCode(typed)).toBe(body)
    expect(hashCode(typed)).toBe(body && hashCode(body))
  })

  test('is hashed with the tag that the server knows', () => {
    expect(hashCode('PLV-ABCD-2345')).toBe('6f503a99ed0bdee9cbf3448f3f249c5fb91238556df3c75453db33ffb48595d6')
    const code = generateCode()
    expect(code).toMatch(/^PLV-[2-9A-HJ-NP-Z]{4}-[2-9A-HJ-NP-Z]{4}$/)
    expect(hashCode(code)).toMatch(/^[0-9a-f]{64}$/)
  })
})

test.each([
  ['{"t":"call","id":"1","tool":"x"}', { t: 'call', id: '1', tool: 'x', args: {} }],
  ['{"t":"call","id":"1","tool":"x","args":null,"more":1}', { t: 'call', id: '1', tool: 'x', args: {} }],
  ['{"t":"call","id":"1","tool":"x","args":[]}', null],
  ['{"t":"call","id":"1","tool":"x","args":"x"}', null],
  ['{"t":"call","id":1,"tool":"x"}', null],
  ['{"t":"cancel"}', null],
  ['{"t":"hello"}', null],
  ['{"t":"ready","expiresAt":5}', { t: 'ready', expiresAt: 5 }],
  ['[]', null],
  ['null', null],
  ['{"t":"po', null],
])('the server says %s', (text, frame) => expect(parseServerFrame(text)).toEqual(frame))

test.each([
  ['https://accounts.example:8443/base/?a=b#c', 'wss://accounts.example:8443/api/support/tunnel'],
  ['http://127.0.0.1:4000', 'ws://127.0.0.1:4000/api/support/tunnel'],
  ['http://[::1]:4000/x', 'ws://[::1]:4000/api/support/tunnel'],
])('the tunnel of %s', (base, address) => expect(tunnelUrl(base)).toBe(address))
