/*
 * Checks the Docker connector through the methods the panel uses, from the engine on this computer
 * to a host reached over ssh. Where `startDeployHost` has something to offer, one group of tests
 * runs against a real engine and ssh server; the others put a small shell script in the place of
 * `docker`, `ssh` or the MCP server. Such a script prints a fixed answer and ends with a fixed
 * code, so a test can follow that answer to the sentence the user reads. Each test begins with a
 * new folder and configuration, and its environment variables are put back afterwards.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { startDeployHost } from '../../../test/deploy-host'
import { loadConfig, setConfig } from '../../core/config'
import { fakeShell } from '../../core/for-tests/fake-shell'
import { setShell } from '../../core/shell'
import { dockerConnector } from './connector'
import { explainEngine } from './engine'

/**
 * Awaited while the module loads, because `describe.runIf` below needs the answer when the tests
 * are collected, before any hook runs.
 */
const host = await startDeployHost()
const signal = new AbortController().signal
const configure = (remote: unknown) => dockerConnector.configure!({ remote }, signal)

let folder: string

beforeEach(() => {
  // `mkdtempSync` adds random characters after the blank, so the paths used here contain a space,
  // and a script has to quote them.
  folder = mkdtempSync(join(tmpdir(), 'docker '))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  setShell(fakeShell(join(folder, 'user')))
  // Without a real host, this path names a file that exists only once a test has called
  // `useProgram('ssh', …)`.
  useSsh(host?.sshCommand ?? join(folder, 'ssh'))
  onTestFinished(() => void vi.unstubAllEnvs())
})

/**
 * Loads the configuration anew from two fixed variables, so that no change an earlier test made to
 * it lives on. The hook above may call this because hooks run only after the whole module has been
 * evaluated.
 */
const useSsh = (sshCommand: string) =>
  setConfig({ ...loadConfig({ PLOVIN_ENV: 'test', PLOVIN_SHELL_ENV: 'inherit' }), sshCommand })

/** Stands in for a program, alone on the search path. */
function useProgram(name: string, script: string) {
  writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  // The folder comes first, so the script wins over an installed program of the same name. The
  // system folders stay because scripts need commands such as `env`.
  vi.stubEnv('PATH', `${folder}:/usr/bin:/bin`)
}

describe.runIf(host)('with a real engine, here and behind a real ssh server', () => {
  // The body of a skipped group is still run to collect its tests, so taking `host` apart mustn't
  // throw when it is null.
  const { engine, login } = host ?? ({} as NonNullable<typeof host>)
  // The port goes in as text, like something typed. The test below expects it back as it stands in
  // `login`.
  const remote = { ...login, port: String(login?.port) }

  beforeEach(() => {
    for (const [name, value] of Object.entries(engine.env)) vi.stubEnv(name, value)
  })

  test('Docker works once it has run a container', async () => {
    const refused = await dockerConnector.test()
    expect(refused).toMatchObject({ ok: false, onlyHere: true, status: { authorized: true } })
    expect(refused.message).toMatch(/^Docker answers, but couldn’t run the hello-world container: /)

    // The array form starts node without a shell, so the inner quotes reach it and `-p` prints the
    // sentence. `runTestContainer` looks for exactly these words, and exit code 0 alone wouldn't
    // be enough.
    const greeting = `CMD ["node", "-p", "'Hello from Docker!'"]`
    writeFileSync(join(folder, 'Dockerfile'), `FROM node:22-slim\n${greeting}\n`)
    engine.docker('build', '-t', 'hello-world', folder)
    const passed = await dockerConnector.test()
    expect(passed.message).toMatch(/engine \d+\.\d+\.\S+ · linux\/\w+ · hello-world ran in \d+\.\d s$/)
    expect(dockerConnector.configFor(passed.status)).toMatchObject({ version: expect.stringMatching(/^\d/) })
    // `-a` would list stopped containers as well: `--rm` has to have removed the one that ran.
    expect(engine.docker('ps', '-aq')).toBe('')
  })

  test('a host is kept once its Docker has answered, and stays when a change of it fails', async () => {
    const saved = await configure(remote)
    expect(saved).toMatchObject({
      ok: true,
      data: {
        docker: { remote: { reachable: true, version: expect.stringMatching(/^\d/), passphrase: false } },
      },
    })
    // A login that fails must leave the saved one alone, which is why the status below still has
    // the first port.
    const failed = await configure({ ...remote, port: '1' })
    expect(failed).toMatchObject({
      error: {
        message: expect.stringMatching(
          /^ssh: connect to 127\.0\.0\.1:1: connection refused\. Likely causes: sshd isn’t/,
        ),
      },
    })
    const status = await dockerConnector.status()
    expect(status.docker?.remote).toMatchObject({ port: login.port, reachable: true, error: null })

    expect(await configure(null)).toMatchObject({ ok: true, data: { docker: { remote: null } } })
  })
})

// The cases follow the order of the checks in `explainRemote`: exit code 127, a refused
// permission, an engine that is off, and last the fallback for no output. There, the empty port of
// the input shows up as 22.
test.each([
  ['sh: 1: docker: not found', 127, 'Docker isn’t installed on 203.0.113.10.'],
  [
    'Got permission denied while trying to connect to the Docker daemon socket at unix:///var/run/docker.sock',
    1,
    'deploy can’t use Docker on 203.0.113.10: add it to the docker group.',
  ],
  [
    'Cannot connect to the Docker daemon at unix:///x. Is it running?',
    1,
    'Docker isn’t running on 203.0.113.10.',
  ],
  ['', 1, '203.0.113.10:22 didn’t answer.'],
])('a host whose docker says “%s” is not kept', async (said, code, message) => {
  // Replaces the ssh command of a real host, which the hook may have set, by the script.
  useSsh(join(folder, 'ssh'))
  useProgram('ssh', `echo '${said}' >&2; exit ${code}`)
  vi.stubEnv('SSH_AUTH_SOCK', '/agent')
  const refused = await configure({ host: '203.0.113.10', port: '', user: 'deploy', auth: 'agent' })
  expect(refused).toMatchObject({ ok: false, error: { message } })
  expect((await dockerConnector.status()).docker?.remote).toBeNull()
})

test('the maker’s MCP server is used where it is installed, and nowhere else with the login of before', async () => {
  useSsh(join(folder, 'ssh'))
  // The script prints this whatever it is asked to run. `checkRemote` reads the version from it,
  // and joins `Os` and `Arch` to "linux/arm64".
  useProgram('ssh', `echo '{"Version":"27.1.0","Os":"linux","Arch":"arm64"}'`)
  vi.stubEnv('SSH_AUTH_SOCK', '/agent')
  const input = { host: '203.0.113.10', user: 'deploy', auth: 'agent', lifecycle: true }
  expect(await configure(input)).toMatchObject({ data: { docker: { program: null } } })

  vi.stubEnv('SSH_PASSWORD', 'of another host')
  // Writes down the environment it was given, then ends without speaking MCP. Of its log line, the
  // bracketed start is cut off, which leaves "No such key." for the message.
  useProgram('dudiduvor-mcp-server', `env > '${folder}/env'; echo '[dudiduvor] No such key.' >&2`)
  const { docker, tools } = (await dockerConnector.test()).status
  expect([docker?.program?.error, tools]).toEqual(['The MCP server didn’t answer: No such key.', []])
  expect(docker?.remote).toMatchObject({ reachable: true, platform: 'linux/arm64' })
  const env = readFileSync(join(folder, 'env'), 'utf8')
  expect(env).toMatch(/^SSH_HOST=203\.0\.113\.10$/m)
  expect(env).toMatch(/^ALLOW_LIFECYCLE=true$/m)
  // The user's own variable was set when the program started, so it's missing here only because
  // `serverEnv` filters it out.
  expect(env).not.toContain('SSH_PASSWORD')
})

test('Docker that isn’t there, or doesn’t run, is told to whoever asked and to nobody else', async () => {
  const off = 'Cannot connect to the Docker daemon at unix:///x. Is the docker daemon running?'
  // The command fails, yet prints JSON about itself. `readEngine` reads that before it looks at
  // the exit code, so the context and the client's version are known although `Server` is null.
  useProgram(
    'docker',
    `echo '{"Client":{"Version":"27.1.0","Context":"work"},"Server":null}'; echo '${off}' >&2; exit 1`,
  )
  const tested = await dockerConnector.test()
  expect(tested).toMatchObject({ ok: false, onlyHere: true, message: 'Docker isn’t running (context work).' })
  expect(tested.status.docker?.engine).toMatchObject({ running: false, cli: { version: '27.1.0' } })
})

// The second case has an empty first line, colour codes and a further line: only the words of the
// first line with text may remain.
test.each([
  ['request returned 500 Internal Server Error for API route', /^Docker Desktop is open, but/],
  ['\n  \u001b[31mno such context\u001b[0m\nmore', /^ *no such context$/],
  ['', /^The Docker engine didn’t answer\.$/],
])('the engine fails with “%s”', (output, sentence) => {
  expect(explainEngine(output, null)).toMatch(sentence)
})
