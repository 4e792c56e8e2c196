/*
 * Plays a program that connects to the hosted MCP server through OAuth, with the SDK's own client
 * and the user's answers on the account pages. The first test follows one connection from
 * registering to revoking, and each step builds on what `Program` saved in the step before. The
 * second tries redirect addresses, both when a program registers and when it asks the user.
 */
import { auth } from '@modelcontextprotocol/sdk/client/auth.js'
import { expect, test } from 'vitest'
import { send, testServices } from '../for-tests/server'
import { answerFor, Program } from './for-tests'

test('a program connects after its user has agreed, finds no tools, and can be disconnected', async () => {
  const server = await testServices()
  const email = 'ines@example.com'
  await server.signIn(email)
  const { addresses } = server.services
  const { PLOVIN_B2C_URL: base } = addresses
  const serverUrl = `${base}/mcp`
  const program = new Program()
  const agree = (path?: '/refuse') => answerFor(program, addresses, { email }, path)

  expect(await auth(program, { serverUrl, scope: 'b2c' })).toBe('REDIRECT')
  expect(await (await fetch(program.asked)).text()).toContain('Connect “Plovin Arbenza”?')
  // A refusal also leads back to the program, with an error in place of a code.
  expect((await agree('/refuse')).search).toBe('?error=access_denied&state=state')
  // The registration with port 4000 is kept, so the server has to accept another port on the same
  // computer.
  program.port = 4001
  expect(await auth(program, { serverUrl, scope: 'b2c' })).toBe('REDIRECT')
  const returned = await agree()
  expect([returned.origin, returned.pathname]).toEqual(['http://127.0.0.1:4001', '/callback'])
  const code = returned.searchParams.get('code') ?? ''
  expect(await auth(program, { serverUrl, authorizationCode: code })).toBe('AUTHORIZED')
  // A code can be exchanged once.
  await expect(auth(program, { serverUrl, authorizationCode: code })).rejects.toThrow()

  const list = async () => {
    const client = await program.connect(serverUrl)
    const { tools } = await client.listTools()
    await client.close()
    return tools
  }
  expect(await list()).toEqual([])
  // An hour later the token is renewed; it opens nothing else meanwhile.
  server.clock.now = new Date(server.clock.now.getTime() + 3600_000)
  expect(await list()).toEqual([])
  // Read after listing, because the renewal has replaced the saved tokens.
  const access = program.tokens()?.access_token
  const elsewhere = await send('GET', `${server.at.pipeline}/me`, undefined, {
    authorization: `Bearer ${access}`,
  })
  expect(elsewhere.status).toBe(401)

  const token = program.tokens()?.refresh_token ?? ''
  await send('POST', `${base}/oauth/revoke`, new URLSearchParams({ token, token_type_hint: 'refresh_token' }))
  // The clock hasn't moved since the renewal, so it is the revoking that ends the access, not the
  // token's age.
  await expect(list()).rejects.toThrow()
})

test.each([
  'http://thief.example/callback',
  'http://127.0.0.1.thief.example/callback',
  'https://127.0.0.1/callback',
  'http://localhost.thief.example/callback',
  'http://localhost:80@thief.example/callback',
  'http://127.0.0.1@thief.example/',
])('a program at %s can’t register, and gets no code', async address => {
  const server = await testServices()
  const { PLOVIN_B2C_URL: base } = server.services.addresses
  const register = (redirect: string) =>
    send('POST', `${base}/oauth/register`, { client_name: 'Program', redirect_uris: [redirect] })
  expect((await register(address)).status).toBe(400)
  const { client_id } = await register('http://localhost/oauth/callback')
  const wish = {
    response_type: 'code',
    client_id,
    code_challenge: 'x'.repeat(43),
    code_challenge_method: 'S256',
  }
  const open = (redirect_uri: string) =>
    fetch(`${base}/account/allow?${new URLSearchParams({ ...wish, redirect_uri })}`)
  // All three differ from the registered address, in host, port or path, and are still accepted.
  for (const here of [
    'http://127.0.0.1:9/callback',
    'http://localhost:9/oauth/callback',
    'http://localhost:9',
  ]) {
    expect((await open(here)).status, here).toBe(200)
  }
  // A good registration doesn't help: the address is checked again when the page opens.
  expect((await open(address)).status).toBe(400)
})
