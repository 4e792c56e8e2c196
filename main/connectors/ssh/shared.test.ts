import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { findDeployHost } from '../../../scripts/deploy-host.mjs'
import { startSshServer } from '../../../test/deploy-host/ssh-server'
import { loadConfig, setConfig } from '../../core/config'
import { ssh } from './run'
import { keepConnected, throughShared } from './shared'

test.runIf(findDeployHost())(
  'commands share one login as long as the work lasts, and do without when it is lost',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'shared-'))
    const server = await startSshServer(folder)
    onTestFinished(async () => {
      await server.stop()
      rmSync(folder, { recursive: true, force: true })
    })
    setConfig({ ...loadConfig({ PLOVIN_ENV: 'test' }), sshCommand: server.sshCommand })
    // As the folder for temporary files may be called.
    const temporary = join(folder, '100% mine')
    mkdirSync(temporary)
    vi.stubEnv('TMPDIR', temporary)
    const logins = () => readFileSync(join(folder, 'sshd.log'), 'utf8').split('Accepted publickey').length - 1
    const say = async (text: string) => (await ssh(server.login, `echo ${text}`, process.env)).stdout.trim()

    const [one, other] = await Promise.all([1, 2].map(() => keepConnected(server.login, process.env)))
    await expect.poll(logins).toBe(1)
    await expect.poll(async () => [await say('a'), await say('b'), logins()].join()).toMatch(/^a,b,/)
    const before = logins()
    for (const text of ['c', 'd', 'e']) expect(await say(text)).toBe(text)
    expect(await Promise.all(Array.from({ length: 20 }, (_, at) => say(`${at}`)))).toHaveLength(20)
    expect(await say('f')).toBe('f')
    one?.()
    one?.()
    expect(await say('g')).toBe('g')
    // More than a server lets through one connection log in by themselves.
    expect(logins() - before).toBeLessThan(20)

    const now = logins()
    spawnSync(server.sshCommand, ['-O', 'exit', ...throughShared(server.login).args, '127.0.0.1'])
    expect(await say('h')).toBe('h')
    await expect.poll(async () => [await say('i'), logins() > now].join()).toBe('i,true')
    other?.()

    // Other work on the same machine goes on when this has ended.
    const last = await keepConnected(server.login, process.env)
    const isShared = async () => {
      const before = logins()
      return (await say('j')) === 'j' && logins() === before
    }
    await expect.poll(isShared).toBe(true)
    const begun = join(folder, 'begun')
    const long = ssh(server.login, `touch ${begun}; sleep 1; echo k`, process.env)
    await expect.poll(() => existsSync(begun)).toBe(true)
    last()
    expect(await long).toMatchObject({ code: 0, stdout: 'k\n' })

    const deep = join(temporary, 'x'.repeat(100))
    mkdirSync(deep)
    vi.stubEnv('TMPDIR', deep)
    const leave = await keepConnected(server.login, process.env)
    expect(await say('l')).toBe('l')
    await expect.poll(isShared).toBe(true)
    leave()
  },
)
