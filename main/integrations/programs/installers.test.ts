/*
 * Checks the choice of install methods and their command lines on a made-up spec first, then runs
 * whole installations through the adapters of real tools. There, `testTools` supplies the programs
 * and the environment, and `testContext` records the steps that a user would see. The usual order
 * is to detect, pass that status to `install`, and detect again, because the installer takes the
 * product's name and the copies already there from the status.
 */
import { expect, test } from 'vitest'
import { testContext, testTools } from '../for-tests'
import { adapterFor } from '../tools'
import { claudeCode } from '../tools/claude-code'
import { codex } from '../tools/codex'
import { type InstallSpec, installerCommand, offered } from './installers'

const SPEC: InstallSpec = {
  script: { address: 'https://acme.example/install.sh', shell: 'bash' },
  npm: { pkg: '@acme/tool' },
  brew: { cask: 'tool' },
}

test('offers what the system can do', () => {
  // The order is that of the fixed list of methods, not of the spec, and the first one becomes the
  // recommended offer. On Windows, brew is never offered, and a script only when it has an address
  // for Windows.
  expect(offered(SPEC, 'mac')).toEqual(['script', 'npm', 'brew'])
  expect(offered(SPEC, 'windows')).toEqual(['npm'])
  const windows = 'https://acme.example/install.ps1'
  const both = { ...SPEC, script: { ...SPEC.script!, windows } }
  expect(offered(both, 'windows')).toEqual(['script', 'npm'])
  expect(installerCommand(both, 'script', 'windows')).toBe(`irm ${windows} | iex`)
})

test('a cask that is there is installed anew', () => {
  const copy = { path: '', version: null, ok: false, error: '', source: 'brew' as const }
  // The brew copy stands among `others` while `binary` is null: a copy that isn't the chosen one
  // is also enough to turn `install` into `reinstall`.
  const command = (others: (typeof copy)[]) => installerCommand(SPEC, 'brew', 'mac', { binary: null, others })
  expect(command([])).toBe('brew install --cask tool')
  expect(command([copy])).toBe('brew reinstall --cask tool')
})

test.each([
  ['claude_code', 'script', 'curl', 'standalone', 'curl -fsSL https://claude.ai/install.sh | bash'],
  ['chatgpt', 'script', 'curl', 'standalone', 'curl -fsSL https://chatgpt.com/codex/install.sh | sh'],
  ['opencode', 'npm', 'npm', 'npm', 'npm install -g --allow-scripts=opencode-ai opencode-ai@latest'],
  ['semgrep', 'uv', 'uv', 'uv', 'uv tool install --upgrade semgrep'],
  ['semgrep', 'pipx', 'pipx', 'pipx', 'pipx install --force semgrep'],
] as const)('installs %s with %s', async (toolId, method, program, source, command) => {
  const adapter = adapterFor(toolId)!
  const tools = testTools('npm', program)
  const missing = await adapter.detect(tools.env)
  expect(missing).toMatchObject({ state: 'not_installed', binary: null })
  expect(missing.installers.find(offer => offer.method === method)).toMatchObject({
    command,
    available: true,
  })

  const { context, steps } = testContext(tools.env)
  const outcome = await adapter.install(method, missing, context)
  expect(outcome).toEqual({ ok: true, message: `${missing.product} installed.` })
  // This is the command line for reading. For a script it shows a plain pipe, while the program
  // that runs loads the whole script first.
  expect(steps[0]).toEqual({ type: 'command', command })
  expect(steps.at(-1)).toEqual({ type: 'exit', code: 0, ok: true })
  expect(await adapter.detect(tools.env)).toMatchObject({ state: 'ready', binary: { source } })
  expect(tools.calls().find(({ double }) => double === program)?.env).toMatchObject({ NONINTERACTIVE: '1' })
})

test.each([
  ['vask', 'came with the system', { ofSystem: true }],
  ['chatgpt', 'came with the system', { ofSystem: true }],
  ['vask', 'has a folder that isn’t on the PATH', { ownPrefix: '.npm-global' }],
])('%s goes below the home folder where npm %s', async (toolId, _, npm) => {
  const adapter = adapterFor(toolId)!
  const tools = testTools('npm')
  tools.set('npm', npm)
  // The second attempt installs below `~/.local`, so its `bin` folder has to be on the PATH for
  // the final detection to find the program.
  const env = { ...tools.env, PATH: `${tools.home}/.local/bin:${tools.env.PATH}` }
  const { context, steps } = testContext(env)
  const outcome = await adapter.install('npm', await adapter.detect(env), context)
  expect(outcome).toMatchObject({ ok: true })
  const commands = steps.flatMap(step => (step.type === 'command' ? step.command : []))
  // One installation makes two attempts. The second follows when npm reports that it may not
  // write, or when it exits with 0 but the tool still can't be found on the PATH. The lookahead
  // makes sure that the first attempt leaves npm's own folder in place.
  expect(commands).toEqual([
    expect.stringMatching(/^npm install -g (?!--prefix)/),
    expect.stringMatching(/^npm install -g --prefix ~\/\.local /),
  ])
  const { state, binary } = await adapter.detect(env)
  expect([state, binary?.path]).toEqual(['ready', `~/.local/bin/${adapter.cli}`])
})

test('a script that could not be loaded, or only in part, is no installation', async () => {
  const tools = testTools('curl', 'claude')
  // Output and failure come together, as when a download breaks off. The shell starts the script
  // only if curl exits with 0, so `half of it` must not show up among the lines. The tool is there
  // already, so finding it afterwards would prove nothing: the exit code has to decide.
  tools.plan('curl', { stderr: 'curl: (56) Proxy CONNECT aborted\n', code: 56, stdout: 'echo half of it\n' })
  const { context, lines } = testContext(tools.env)
  const installed = await claudeCode.detect(tools.env)
  expect(installed.state).toBe('ready')
  expect(await claudeCode.install('script', installed, context)).toEqual({
    ok: false,
    message: 'Installer exited with code 56. See the output for details.',
  })
  expect(lines()).toEqual(['curl: (56) Proxy CONNECT aborted'])
})

test('an installation ends when it is canceled, and needs its installer', async () => {
  const tools = testTools('npm')
  tools.plan('npm install', { hang: true, stdout: 'fetching…\n' })
  const { context, steps, cancel } = testContext(tools.env)
  const status = await codex.detect(tools.env)
  const installing = codex.install('npm', status, context)
  // Waiting for the first line makes sure that the program is running when it is canceled.
  await expect.poll(() => steps.some(step => step.type === 'line')).toBe(true)
  cancel()
  expect(await installing).toEqual({ ok: false, message: 'Installation canceled.' })

  tools.remove('npm')
  const { env } = tools
  // A fresh context is needed, as the other one is canceled. The short PATH keeps out an npm that
  // the machine itself may have.
  const alone = { ...testContext(env).context, env: { ...env, PATH: `${tools.folder}/bin` } }
  expect((await codex.install('npm', status, alone)).message).toMatch(/^npm not found on /)
  // Whether a method is offered is checked before its program is looked for, so the message isn't
  // that uv is missing.
  expect((await codex.install('uv', status, alone)).message).toMatch(/isn’t offered/)
})
