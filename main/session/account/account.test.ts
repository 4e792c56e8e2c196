import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { signInTest } from './testing'

test('whoever signs in stays signed in across a restart, until they sign out', async () => {
  const world = await signInTest()
  let app = await world.start()
  expect(await app.bootstrap()).toEqual({ status: 'unauthenticated', user: null })
  expect(await app.getIdToken()).toBeNull()

  const signedIn = { status: 'authenticated', user: { email: 'ines@example.com', isActive: true } }
  expect(await app.signIn()).toMatchObject({ ok: true, state: signedIn })
  expect(app.changes()).toBe(1)

  app = await world.start()
  expect(await app.bootstrap()).toMatchObject(signedIn)
  const token = await app.getIdToken()
  const stored = readFileSync(world.sessionFile)
  const me = await fetch(`${world.addresses.PLOVIN_PIPELINE_API_URL}/me`, {
    headers: { authorization: `Bearer ${token}` },
  })
  expect(me.status).toBe(200)

  await app.shell.ask('auth:logout')
  await app.shell.ask('auth:logout')
  expect([app.changes(), await app.getIdToken(), existsSync(world.sessionFile)]).toEqual([1, null, false])

  // Somebody who kept a copy of the file gets nowhere with it.
  writeFileSync(world.sessionFile, stored)
  app = await world.start()
  expect(await app.bootstrap()).toEqual({ status: 'unauthenticated', user: null })
  expect(existsSync(world.sessionFile)).toBe(false)
})
