// One container on a real host: every version is built, started and asked as it would be for a user.

import { beforeEach, describe, expect, test } from 'vitest'
import { startDeployHost } from '../../../test/deploy-host'
import { loadConfig, setConfig } from '../../core/config'
import { type GitProject, gitProject } from '../../git/testing'
import { type TestStep, testSetup, testStep } from '../steps/testing'
import { buildImage } from './build-image'
import { startContainer } from './start-container'
import { transferImage } from './transfer-image'

const host = await startDeployHost()

const DOCKERFILE = 'FROM node:22-slim\nCOPY . /shop\nWORKDIR /shop\nCMD ["node", "server.js"]\n'
const server = (version: number | string) =>
  `require('http').createServer((_, answer) => answer.end('${version} ' + (process.env.GREETING ?? ''))).listen(3000)\n`

const ask = async (port: number | null) => {
  const answer = await fetch(`http://127.0.0.1:${port}`, { signal: AbortSignal.timeout(10_000) })
  return (await answer.text()).trim()
}

describe.runIf(host)('an application in one container', () => {
  const { engine, login, sshCommand } = host!
  let shop: GitProject

  beforeEach(() => {
    setConfig({ ...loadConfig({ PLOVIN_ENV: 'test' }), sshCommand })
    shop = gitProject()
    shop.write('Dockerfile', DOCKERFILE)
  })

  /** A commit of its own, and the step that deploys it. */
  const version = (content: string, given: Partial<Parameters<typeof testStep>[0]> = {}): TestStep => {
    shop.commit('server.js', content)
    return testStep({ host: login, checkout: shop.checkout, sha: shop.git('rev-parse', 'HEAD'), ...given })
  }
  const deploy = async (step: TestStep) => {
    await buildImage(step)
    await transferImage(step)
    return startContainer(step)
  }

  test('the live version answers every request until the next one does, and after one that doesn’t start', async () => {
    const first = version(server(1), { setup: testSetup({ env: { GREETING: 'hello', KEY: 'two\nlines' } }) })
    expect(await deploy(first)).toMatchObject({
      detail: expect.stringMatching(/^testhost · healthy on :2\d{4}$/),
    })
    expect(await ask(first.plan.hostPort)).toBe('1 hello')
    expect(engine.docker('exec', first.plan.container, 'node', '-p', 'process.env.KEY')).toBe('two\nlines')

    const liveVersion = first.plan.version
    const second = version(server(2), { liveVersion })
    const answers = new Set<string>()
    let over = false
    const visitor = (async () => {
      while (!over) answers.add(await ask(first.plan.hostPort))
    })()
    await deploy(second)
    over = true
    await visitor
    expect([...answers]).toEqual(['1 hello'])
    expect(await ask(second.plan.hostPort)).toBe('2')
    expect(second.plan.previous).toMatchObject({ container: first.plan.container, version: liveVersion })

    const third = version('throw new Error("no database")', { liveVersion: second.plan.version })
    await expect(deploy(third)).rejects.toThrow('The container exits with code 1 right after starting.')
    expect(third.lines.join('\n')).toContain('no database')
    expect(await ask(second.plan.hostPort)).toBe('2')
  })
})
