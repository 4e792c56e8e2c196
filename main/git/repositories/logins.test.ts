import { execFileSync, spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { splitLogin } from '../../core/address-login'
import { remember } from '../../core/process'
import { testScreens } from '../../pipeline/for-tests'
import { registerPipelineHandlers } from '../../pipeline/handlers'
import { must } from '../../session/for-tests'
import { lockedGit } from '../checkout/queue'
import { ensureCheckout } from '../checkout-types'
import { fetch } from '../commands/fetch'
import { gitProject } from '../for-tests'
import { registerReposHandlers } from './handlers'
import { setCloneRoot } from './settings'

/** Serves the repository at the address that is answered, to nobody without the login. */
async function serve(repository: string, login: string): Promise<string> {
  execFileSync('git', ['-C', repository, 'update-server-info'])
  const expected = `basic ${Buffer.from(login).toString('base64')}`

  const server = createServer(({ headers, url = '' }, response) => {
    if (headers.authorization?.replace(/^Basic/, 'basic') !== expected) {
      return response.writeHead(401, { 'www-authenticate': 'Basic realm="git"' }).end()
    }
    try {
      response.end(readFileSync(join(repository, url.replace(/^\/acme\/guestbook\.git|\?.*$/g, ''))))
    } catch {
      response.writeHead(404).end()
    }
  })

  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  return `127.0.0.1:${(server.address() as AddressInfo).port}/acme/guestbook.git`
}

test('a password in a pasted address lets git in, and is nowhere to be read', async () => {
  const { remote, folder } = gitProject()
  const { ask, userData } = await testScreens(registerPipelineHandlers)
  const nothing = async () => {}
  registerReposHandlers({ catchUp: nothing, mirrorConnected: nothing, mirrorDisconnected: nothing })
  await setCloneRoot(join(folder, 'clones'))

  const password = 'p@ss word/of-ana'
  const address = await serve(remote.path, `ana:${password}`)
  // A secret that is called like the repository doesn't change where it is.
  remember('OTHER', 'guestbook')

  const pasted = `http://ana:${encodeURIComponent(password)}@${address}`
  const project = must(
    await ask('pipeline:create-project', {
      name: 'Visits',
      premise: 'Collect words',
      source: { mode: 'import', repositoryName: 'acme/guestbook', repositoryUrl: pasted },
    }),
  )
  expect(project.facts).toMatchObject({ repository: 'acme/guestbook', repositoryUrl: `http://${address}` })

  const lines: string[] = []
  const onLine = (line: string) => lines.push(line)
  const cloned = await ensureCheckout(project.id, `http://${address}`, process.env, { onLine })
  if (!cloned.ok) throw new Error(cloned.message)
  expect(await lockedGit(cloned.checkout, fetch)).toBeNull()
  for (const secret of [password, encodeURIComponent(password)]) {
    expect(lines.join()).not.toContain(secret)
    expect(spawnSync('grep', ['-rlF', secret, folder, userData], { encoding: 'utf8' }).stdout).toBe('')
  }
})

test.each([
  ['https://ana:pass@example.com/a/b.git', 'https://example.com/a/b.git', 'ana:pass'],
  ['https://ana:p@ss@example.com/a/b', 'https://example.com/a/b', 'ana:p@ss'],
  ['https://glpat-0123456789abcdef@example.com/a/b', 'https://example.com/a/b', 'glpat-0123456789abcdef:'],
  ['https://ana@example.com/a/b', 'https://ana@example.com/a/b', null],
  ['ssh://git:pass@example.com/a/b', 'ssh://git@example.com/a/b', null],
  ['ssh://APKAEIBAERJR2EXAMPLE@example.com/a/b', 'ssh://APKAEIBAERJR2EXAMPLE@example.com/a/b', null],
  ['git@example.com:a/b', 'git@example.com:a/b', null],
  ['/srv/git/b', '/srv/git/b', null],
])('%s is %s with the login %s', (given, address, login) =>
  expect(splitLogin(given)).toEqual({ address, login }),
)
