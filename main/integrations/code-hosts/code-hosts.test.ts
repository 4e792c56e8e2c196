/*
 * Sends requests over the `mcp:` channels as a screen would and checks the answers, with
 * `testGitHub` in GitHub's place and spies as the mirror. The first two tests take one connection
 * through starting, finishing, reuse and disconnecting, so each step relies on the state that the
 * step before it left. The last test needs no connection, because its requests are refused before
 * a token is looked up.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeShell } from '../../core/for-tests/fake-shell'
import { setShell } from '../../core/shell'
import { testGitHub } from '../../git/github/for-tests'
import { registerMcpHandlers } from './handlers'

const mirror = { catchUp: vi.fn(), mirrorConnected: vi.fn(), mirrorDisconnected: vi.fn() }

// The spies are shared by the whole file. Without this, `toHaveBeenCalledOnce` would also count
// the calls of tests that ran earlier.
beforeEach(() => vi.clearAllMocks())

/** GitHub, and the screens that ask about it. */
async function testScreens() {
  const github = await testGitHub()
  registerMcpHandlers(mirror)
  const ask = (channel: string, ...args: unknown[]) => github.shell.ask(`mcp:${channel}`, ...args)
  return { ...github, ask }
}

const STATE = { id: 'github', label: 'GitHub', supported: true }
/**
 * For failures of which only the code matters. `toEqual` still demands that the answer has no
 * other fields, such as `data`.
 */
const code = (expected: string) => ({ ok: false, error: { code: expected, message: expect.any(String) } })

test('connects GitHub with a code, lists what is there, and lets go of it', async () => {
  const { ask, disconnect, shell, addRepository } = await testScreens()
  await disconnect()
  await addRepository('acme/shop')
  expect(await ask('list-repositories', 'github')).toMatchObject({
    error: { message: 'GitHub não está conectado.' },
  })
  // Nothing has been started yet. GitHub's `not_pending` becomes `no_pending` in `finishConnect`.
  expect(await ask('finish-connect', 'github')).toEqual(code('no_pending'))

  const started = (await ask('start-connect', 'github')) as { data: { verificationUri: string } }
  expect(shell.done).toEqual([`openAddress ${started.data.verificationUri}`])
  expect(await ask('finish-connect', 'github')).toEqual({ ok: true, data: { ...STATE, status: 'connected' } })
  expect(mirror.mirrorConnected).toHaveBeenCalledWith(expect.objectContaining({ login: 'ana' }))
  // The first finish has used up the authorization, so a second one is refused even though GitHub
  // is connected by now.
  expect(await ask('finish-connect', 'github')).toEqual(code('no_pending'))

  // The stored token still works, so no new code is handed out and the mirror only catches up. The
  // start further up was not a reuse, which is why `catchUp` has been called just once.
  expect(await ask('start-connect', 'github')).toMatchObject({ data: { reused: true } })
  expect(mirror.catchUp).toHaveBeenCalledOnce()
  expect(await ask('list-repositories', 'github')).toMatchObject({ data: [{ name: 'acme/shop' }] })
  expect(await ask('list-branches', 'github', 'https://github.com/acme/shop.git')).toMatchObject({
    data: ['main'],
  })
  // The name is well formed, so GitHub is asked and its failure comes back as `provider_error`.
  // "my shop" can't be read as a repository and is turned down before that.
  expect(await ask('list-branches', 'github', 'acme/gone')).toEqual(code('provider_error'))
  expect(await ask('list-branches', 'github', 'my shop')).toMatchObject({
    error: { code: 'not_supported', message: 'my shop não é um repositório do GitHub.' },
  })
  expect(await ask('disconnect-provider', 'github')).toMatchObject({ data: { status: 'not_connected' } })
  expect(mirror.mirrorDisconnected).toHaveBeenCalledOnce()
})

test('only a token that GitHub refuses is not kept, and a cancel ends the wait', async () => {
  const { ask, disconnect, plan } = await testScreens()
  await disconnect()
  await ask('start-connect', 'github')
  // A broken request says nothing about the token. Finishing fails, but the token is kept, so the
  // next start answers `reused: true`.
  plan('GET /user', 'break')
  expect(await ask('finish-connect', 'github')).toEqual(code('connect_failed'))
  expect(await ask('start-connect', 'github')).toMatchObject({ data: { reused: true } })
  await disconnect()
  await ask('start-connect', 'github')
  // A 401 refuses the token itself. It is dropped, and the list then shows GitHub as not
  // connected.
  plan('GET /user', { status: 401 }, { status: 401 })
  expect(await ask('finish-connect', 'github')).toEqual(code('connect_failed'))
  expect(await ask('list-providers')).toMatchObject({ data: [{ status: 'not_connected' }, {}, {}] })

  await ask('start-connect', 'github')
  // Not awaited yet, because the cancel has to arrive while the finish is still waiting. Awaiting
  // it here would keep the cancel from being sent.
  const finishing = ask('finish-connect', 'github')
  await ask('cancel-connect', 'github')
  expect(await finishing).toMatchObject({ error: { message: 'Autorização cancelada.' } })
})

// The first three are listed hosts without support, each with the message of its own channel. The
// last two match no host: `codeHost` compares ids with `===`, so neither an inherited property
// name nor an object that holds the right id gets through.
test.each([
  ['start-connect', ['gitlab'], 'GitLab ainda não é suportado.'],
  ['list-repositories', ['bitbucket'], 'A listagem via Bitbucket ainda não é suportada.'],
  ['list-branches', ['gitlab', 'a/b'], 'A listagem de branches via GitLab ainda não é suportada.'],
  ['start-connect', ['__proto__'], 'Este provedor não é suportado.'],
  ['disconnect-provider', [{ id: 'github' }], 'Este provedor não é suportado.'],
])('%s of %o is refused', async (channel, args, message) => {
  const shell = fakeShell('/tmp/none')
  setShell(shell)
  registerMcpHandlers(mirror)
  expect(await shell.ask(`mcp:${channel}`, ...args)).toEqual({
    ok: false,
    error: { code: 'not_supported', message },
  })
})
