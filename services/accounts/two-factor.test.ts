/*
 * Plays the second step of signing in against running services, with a shell script as the mail
 * program that leaves letters as files. The person sets a password by the first link, shows that
 * codes reach them, switches codes on and signs in anew. That new session stays shut until its
 * code is given. The steps share one clock and one mail folder, so their order matters.
 */
import { chmodSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { bearer, PASSWORD, send, testServices } from '../for-tests/server'

test('who wants a code with every password gets one by mail, and nothing opens before it', async () => {
  const box = mkdtempSync(join(tmpdir(), 'mail-'))
  onTestFinished(() => rmSync(box, { recursive: true, force: true }))
  const program = join(box, 'sendmail')
  // The shell puts its process id for `$$`, so letters sent one after another don't overwrite each
  // other. The arguments come first in the file, then the letter from standard input.
  const mailing = `#!/bin/sh\n{ echo "$@"; cat; } > "${box}/$$.mail"\n`
  writeFileSync(program, mailing)
  chmodSync(program, 0o700)
  const mails = () =>
    readdirSync(box)
      .filter(file => file.endsWith('.mail'))
      .map(file => readFileSync(join(box, file), 'utf8'))

  const mail = { program, from: 'plovin@example.com' }
  const server = await testServices({ team: { host: '127.0.0.1', port: 0, mail } })
  const { at, clock } = server
  const email = 'ines@example.com'
  /** The code of the only mail since the last look. */
  const code = () => {
    const [arrived, ...more] = mails()
    expect(more).toEqual([])
    expect(arrived).toMatch(/^-i -f plovin@example\.com -- ines@example\.com\n/)
    // Emptying the folder lets the next call find one letter again; a second one left there would
    // fail the check above.
    for (const file of readdirSync(box)) {
      if (file.endsWith('.mail')) rmSync(join(box, file))
    }
    const text = Buffer.from(arrived?.split('\n\n')[1] ?? '', 'base64').toString('utf8')
    return /^\d{6}/.exec(text)?.[0] ?? ''
  }
  const portal = (method: string, path: string, body?: unknown, token = '') =>
    send(method, `${at.portal}/account/api${path}`, body, { origin: at.portal, ...(token && bearer(token)) })

  const link = server.services.firstLink?.split('/').pop()
  await portal('POST', '/password', { link, email, password: PASSWORD })
  const before = await server.signIn(email)
  const { token } = (await portal('POST', '/sign-in', { email, password: PASSWORD })).data

  // Switched on only by somebody whom codes reach.
  expect((await portal('PATCH', '/me', { twoFactor: true }, token)).error?.code).toBe('code_due')
  await portal('POST', '/code', undefined, token)
  await portal('POST', '/code/verify', { code: code() }, token)
  expect((await portal('PATCH', '/me', { twoFactor: true }, token)).data.twoFactor).toBe(true)
  expect((await send('GET', `${at.pipeline}/me`, undefined, bearer(before.idToken))).status).toBe(200)

  const { idToken, refreshToken } = await server.signIn(email)
  const auth = bearer(idToken)
  const me = async () => (await send('GET', `${at.accounts}/auth/me`, undefined, auth)).data
  expect(await me()).toMatchObject({ twoFactorEnabled: true, twoFactorVerifiedAt: null })
  expect((await send('GET', `${at.pipeline}/me`, undefined, auth)).status).toBe(401)
  expect((await send('GET', `${at.accounts}/auth/litellm-token`, undefined, auth)).status).toBe(403)

  // The wait counts per session, so the code just mailed to the portal's session doesn't hold up
  // this one.
  const challenge = () => send('POST', `${at.accounts}/auth/2fa/challenge`, undefined, auth)
  // A failed mailing sets `code_sent_at` back by the full wait, which is why the next challenge
  // succeeds without moving the clock.
  writeFileSync(program, '#!/bin/sh\nexit 75\n')
  expect((await challenge()).error?.code).toBe('not_sent')
  writeFileSync(program, mailing)
  expect((await challenge()).status).toBe(200)
  const first = code()
  // 15 of the 60 seconds have passed, so 45 remain. Moving on by those 45 reaches the limit
  // exactly, and that is enough.
  clock.now = new Date(clock.now.getTime() + 15_000)
  const early = await send('POST', `${at.accounts}/auth/2fa/resend`, undefined, auth)
  expect([early.status, early.headers.get('retry-after')]).toEqual([429, '45'])
  clock.now = new Date(clock.now.getTime() + 45_000)
  expect((await send('POST', `${at.accounts}/auth/2fa/resend`, undefined, auth)).status).toBe(200)
  const second = code()

  const verify = (given: string) => send('POST', `${at.accounts}/auth/2fa/verify`, { code: given }, auth)
  // Two random codes can be equal, and then the first would rightly be accepted.
  if (first !== second) expect((await verify(first)).status).toBe(400)
  expect((await verify(second)).status).toBe(200)
  // Accepting a code clears its hash from the session, so the same digits match nothing the second
  // time.
  expect((await verify(second)).status).toBe(400)
  expect((await me()).twoFactorVerifiedAt).toBe(clock.now.toISOString())
  // The passed step is noted on the session, not in the token, so a renewed token needs no further
  // code.
  const renewed = await server.renew(refreshToken)
  expect((await send('GET', `${at.pipeline}/me`, undefined, bearer(renewed.id_token))).status).toBe(200)
})
