/*
 * Signs tokens with `signToken` and judges them by the status that a route answers, so signature,
 * expiry and session are checked together as a caller meets them. One good token is cut into its
 * three parts, from which several of the bad ones are put together. The clock moves only after
 * these were refused, so that none fails merely for its age.
 */
import { expect, test } from 'vitest'
import { testHouse } from '../for-tests'
import { newId } from '../house'
import { signToken } from './tokens'

const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')
const decode = (part = '') => JSON.parse(Buffer.from(part, 'base64url').toString('utf8'))

test('a token counts for its own installation, its own session and one hour, and only as it was signed', async () => {
  const { house, clock, app, workspace, member } = await testHouse()
  const other = await testHouse()
  const home = await workspace('Home')
  await member(home, 'admin')
  const session = await house.db.selectFrom('sessions').selectAll().executeTakeFirstOrThrow()
  const person = { id: session.user_id, email: 'a@example.com', displayName: 'A' }
  const good = await signToken(house, person, session.id)
  const [header, payload, signature] = good.split('.')
  const claims = decode(payload)

  const ask = async (token: string) => {
    const answer = await app.request('/workspaces', { headers: { authorization: `Bearer ${token}` } })
    return answer.status
  }
  expect(await ask(good)).toBe(200)
  // The three that `signToken` makes are well formed and unexpired: one has another installation's
  // key, two name a session or a person that doesn't fit.
  const refused = {
    unsigned: `${encode({ alg: 'none', typ: 'JWT' })}.${payload}.`,
    'signed for something else': `${encode({ alg: 'none', typ: 'JWT' })}.${payload}.${signature}`,
    'with a longer life': `${header}.${encode({ ...claims, exp: claims.exp + 9999 })}.${signature}`,
    'of another installation': await signToken(other.house, person, session.id),
    'of a session that is over': await signToken(house, person, newId('ses')),
    'of somebody else’s session': await signToken(house, { ...person, id: newId('usr') }, session.id),
    damaged: good.slice(0, -4),
    'with more behind it': `${good}.x`,
  }
  for (const [what, token] of Object.entries(refused)) expect(await ask(token), what).toBe(401)

  // After 3599 s one second is left. The next step reaches 3600 s, exactly `exp`, and that already
  // counts as expired.
  clock.now = new Date(clock.now.getTime() + 3599_000)
  expect(await ask(good)).toBe(200)
  clock.now = new Date(clock.now.getTime() + 1000)
  expect(await ask(good)).toBe(401)
})
