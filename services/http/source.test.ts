/*
 * Checks that placeOf takes the address a proxy names, and that networkOf cuts IPv6 addresses to
 * their first half.
 */
import { expect, test } from 'vitest'
import { networkOf, placeOf, proxiesAt } from './source'

const asked = (caller: string, forwarded?: string) =>
  ({ env: { incoming: { socket: { remoteAddress: caller } } }, req: { header: () => forwarded } }) as never

test.each([
  ['203.0.113.7', '203.0.113.7'],
  ['::ffff:203.0.113.7', '203.0.113.7'],
  ['::ffff:203.0.113.7, ::ffff:198.51.100.4', '203.0.113.7'],
  ['2001:db8:1:2:3::4', '2001:db8:1:2'],
])('a proxy that says %j was asked from %s', (forwarded, network) => {
  const house = { embedded: false, proxies: proxiesAt(['127.0.0.1', '198.51.100.0/24']) }
  const place = placeOf(house, asked('::ffff:127.0.0.1', forwarded))
  expect([networkOf(place.source), place.isShared]).toEqual([network, false])
})
