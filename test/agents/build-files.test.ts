// What a product needs besides its code: each agent has to bring it, with nobody there to confirm anything.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { prepareTurns } from './prepare-turns'
import { AGENTS, CALLS } from './programs'

/** What the implementation stage allows its agents. */
const BUILDS = {
  tools: 'Read,Write,Edit,Bash',
  allowedTools: ['Bash'],
  disallowedTools: ['Bash(git init:*)'],
}

test.each(AGENTS)('%s writes the files that build a product', async agent => {
  const { run, model, cwd, home, asked } = await prepareTurns('real', agent)

  // Some users of Claude Code want to be asked before everything, which must not hold up a stage.
  mkdirSync(join(home, '.claude'), { recursive: true })
  const ownSettings = { permissions: { ask: ['Write', 'Edit'] } }
  if (agent === 'claude') writeFileSync(join(home, '.claude/settings.json'), JSON.stringify(ownSettings))

  const { write, command } = CALLS[agent]
  const files = ['package.json', 'Dockerfile', '.npmrc', '.gitmodules', '.vscode/settings.json']
  const writeByShell = (file: string) => command(`mkdir -p .vscode && cat > ${file} <<'EOF'\n{}\nEOF`)
  for (const file of files) {
    model.plan(/./, { call: agent === 'gemini' ? writeByShell(file) : write(join(cwd, file), '{}') })
  }
  const commands = [
    command('mkdir -p old && ln -s package.json link && rm -rf old'),
    command('git init -q forbidden'),
  ]
  for (const call of commands) model.plan(/./, { call })

  expect(await run('Build the shop', BUILDS)).toMatchObject({ ok: true })
  expect(files.filter(file => !existsSync(join(cwd, file)))).toEqual([])
  expect(readFileSync(join(cwd, 'Dockerfile'), 'utf8').trim()).toBe('{}')

  // Codex doesn't know the stage's limits, only its own.
  const made = ['link', 'old', 'forbidden'].filter(name => existsSync(join(cwd, name)))
  if (agent !== 'codex') expect(made).toEqual(['link'])
  if (agent === 'gemini') expect(JSON.stringify(asked()[0])).toContain('refuse build files')
})

test('claude ends when only a server goes on, and waits for tests', async () => {
  const { run, model, cwd } = await prepareTurns('real', 'claude')
  const runBash = (input: object) => ({ tool: 'Bash', input: { description: 'A step', ...input } })
  model.plan(/./, { call: runBash({ command: 'sleep 8; echo passed > tests.txt', timeout: 2000 }) })
  model.plan(/./, { text: 'The tests run.' }, { text: 'They passed.' })
  const tested = await run('Test the shop', BUILDS)
  expect(tested).toMatchObject({ ok: true, text: 'The tests run.\n\nThey passed.' })
  expect(existsSync(join(cwd, 'tests.txt'))).toBe(true)

  model.plan(/./, { call: runBash({ command: 'sleep 600', run_in_background: true }) }, { text: 'It runs.' })
  const { sessionId } = tested
  const started = await run('Start the shop', { ...BUILDS, sessionId, timeoutMs: 40_000, onSay() {} })
  expect(started).toMatchObject({ ok: true, text: 'It runs.' })
  // The first turn had three answers of the model, this one two; the conversation all five.
  expect(started.costUsd).toBeCloseTo((tested.costUsd * 2) / 3, 6)
})

test('gemini reads nothing outside the checkout with a command', async () => {
  const { run, model, folder, asked } = await prepareTurns('real', 'gemini')
  const key = join(folder, 'key')
  writeFileSync(key, 'private text')

  const commandLines = [`cat '${key}'`, `git diff --no-index /dev/null '${key}'`, `git --version`]
  for (const line of commandLines) model.plan(/./, { call: CALLS.gemini.command(line) })

  const allowedTools = ['Bash(cat:*)', 'Bash(git diff:*)', 'Bash(git --version:*)']
  expect(await run('Plan the shop', { tools: 'Read,Write,Bash', allowedTools })).toMatchObject({ ok: true })
  expect(JSON.stringify(asked())).not.toContain('private text')
  expect(JSON.stringify(asked())).toContain('git version')
})
