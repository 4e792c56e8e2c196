/*
 * Builds and starts a small web application over ssh on a throwaway Docker host, fetches its page,
 * then stops the host and checks that its folder and network bridge are gone.
 */
import { existsSync } from 'node:fs'
import { expect, test } from 'vitest'
import { ssh } from '../../main/connectors/ssh/run'
import { loadConfig, setConfig } from '../../main/core/config'
import { within } from '../../main/core/time-limit'
import { startDeployHost } from '.'

/**
 * Awaited at the top level because `runIf` needs the answer while tests are being collected; null
 * skips the test.
 */
const host = await startDeployHost()

test.runIf(host)('an application is built on the host, and answers there', async () => {
  const { engine, login, sshCommand, stop } = host!
  setConfig({ ...loadConfig({ PLOVIN_ENV: 'test' }), sshCommand })

  const server = `require('http').createServer((_, answer) => answer.end('here')).listen(3000)`
  const dockerfile = `FROM node:22-slim\nRUN node --version\nCMD ["node", "-e", "${server}"]\n`
  // The Dockerfile arrives on stdin, and Docker picks the free loopback port. Single quotes leave
  // `$HOME` for the remote shell to expand.
  const command =
    'DOCKER_BUILDKIT=1 docker build -t shop - && docker run -d --name shop -p 127.0.0.1::3000 shop && echo "$HOME"'

  const result = await ssh(login, command, process.env, { input: dockerfile })
  expect(result).toMatchObject({ code: 0, stdout: expect.stringContaining(`\n${engine.folder}/ssh/home\n`) })

  // A connection from before the application listens may never be answered, so each try has a limit of its own.
  const address = `http://${engine.docker('port', 'shop', '3000')}`
  const ask = async () => (await fetch(address, { signal: within(2000) })).text()
  await expect.poll(ask).toBe('here')

  // Docker names a network's bridge after the first 12 characters of the id that `network create`
  // prints.
  const bridge = `/sys/class/net/br-${engine.docker('network', 'create', 'shop').slice(0, 12)}`
  expect(existsSync(bridge)).toBe(true)

  // The hook after all tests calls this again, which returns at once when the keepers have exited.
  await stop()
  expect(existsSync(engine.folder)).toBe(false)
  expect(existsSync(bridge)).toBe(false)
})
