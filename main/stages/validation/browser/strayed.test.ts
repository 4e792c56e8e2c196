/*
 * Gives whyStrayed one address and base at a time, with LIVE as production throughout, and
 * compares the reason it answers; null means that the page counts. toEqual is needed for the rows
 * that use expect.stringContaining.
 */
import { expect, test } from 'vitest'
import { whyStrayed } from './strayed'

const TEST = 'https://test.shop.example'
const LIVE = 'https://shop.example'

test.each<[address: string, base: string, reason: string | null]>([
  ['https://test.shop.example/prices', TEST, null],
  ['https://accounts.example/login', TEST, null],
  ['https://shop.example/prices', TEST, 'it leads to production, shop.example, which has another version'],
  ['https://www.shop.example/', TEST, expect.stringContaining('production')],
  [
    'http://localhost:3000/callback',
    TEST,
    'it leads to localhost, which only this computer or its network has',
  ],
  ...['127.0.0.1', '10.0.0.1', '172.20.0.3', '192.168.1.1', '169.254.169.254', '[::1]', '[fd00::1]'].map(
    (name): [string, string, string] => [`http://${name}/`, TEST, expect.stringContaining(`to ${name},`)],
  ),
  ['http://172.64.0.1/', TEST, null],
  ['https://fdic.example/', TEST, null],
  // In the user's own network, all may be.
  ['http://192.168.1.5:8080/login', 'http://192.168.1.4', null],
  ['https://shop.example/prices', LIVE, null],
  ['about:blank', TEST, null],
])('%s, from %s', (address, base, reason) => expect(whyStrayed(address, base, LIVE)).toEqual(reason))
