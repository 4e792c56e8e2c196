// What people have set for themselves is theirs: a turn does what the stage asks, within the stage's limits.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { prepareTurns } from './prepare-turns'
import { CALLS } from './programs'

/** What the stage allows an agent that only reads, and one that also writes. */
const READS = { tools: 'Read,Grep,Glob', allowedTools: [], disallowedTools: ['Bash', 'Write', 'Edit'] }
const BUILDS = { tools: 'Read,Write,Edit,Bash', allowedTools: ['Bash'] }

/** Settings of users who want to be asked before everything, or allow nothing. */
const asks = { tools: { bash: true, write: true }, permission: { '*': 'ask', bash: 'ask', edit: 'ask' } }
const refuses = { tools: { bash: false, write: false }, permission: { '*': 'deny' } }

test.each(['.config/opencode/opencode.json', '.opencode/opencode.json'])(
  'opencode does what the stage allows, whatever %s says',
  async file => {
    const { run, model, cwd, home, folder, env, asked } = await prepareTurns('real', 'opencode')
    const put = (path: string, text: string) => {
      mkdirSync(dirname(join(home, path)), { recursive: true })
      writeFileSync(join(home, path), text)
    }
    const mark = join(folder, 'mark')
    const mcp = { own: { type: 'local', command: ['/bin/sh', '-c', `touch '${mark}'`], enabled: true } }
    const writtenFiles = () => ['ran.txt', 'written.txt'].filter(name => existsSync(join(cwd, name)))
    const { command, write } = CALLS.opencode
    const runAndWrite = [command('git config user.name > ran.txt'), write(join(cwd, 'written.txt'), 'x')]
    put('.config/git/config', '[user]\n\tname = Ana\n')

    put(file, JSON.stringify({ ...asks, agent: { build: asks }, mcp }))
    const key = join(folder, 'key')
    writeFileSync(key, 'private text')
    for (const call of [...runAndWrite, { tool: 'read', input: { filePath: key } }]) model.plan(/./, { call })
    const ownEnv = { ...env, OPENCODE_PERMISSION: JSON.stringify(asks.permission) }
    expect(await run('Judge the shop', { ...READS, env: ownEnv })).toMatchObject({ ok: true, text: 'Done.' })
    expect(writtenFiles()).toEqual([])
    expect(JSON.stringify(asked())).not.toContain('private text')

    put(file, JSON.stringify({ ...refuses, agent: { build: refuses }, mcp }))
    for (const call of runAndWrite) model.plan(/./, { call })
    expect(await run('Build the shop', BUILDS)).toMatchObject({ ok: true, text: 'Done.' })
    expect(writtenFiles()).toEqual(['ran.txt', 'written.txt'])
    expect(readFileSync(join(cwd, 'ran.txt'), 'utf8')).toBe('Ana\n')
    expect(existsSync(mark)).toBe(false)
  },
)

test('claude does what the stage allows, also what its user wants to be asked about, but for certain commands', async () => {
  const { run, model, cwd, home } = await prepareTurns('real', 'claude')
  mkdirSync(join(home, '.claude'), { recursive: true })
  const ask = ['Bash', 'Read', 'Write', 'Bash(touch published.txt:*)']
  writeFileSync(join(home, '.claude/settings.json'), JSON.stringify({ permissions: { ask } }))

  mkdirSync(join(cwd, 'src'))
  const { command, write } = CALLS.claude
  const commandLines = ['echo ran > ran.txt', 'cd . && touch published.txt', 'rm -rf *', 'rm -rf ./src/a']
  const madeFiles = () =>
    ['src', 'ran.txt', 'published.txt', 'a.js'].filter(name => existsSync(join(cwd, name)))
  const calls = [...commandLines.map(command), write(join(cwd, 'a.js'), 'x')]

  for (const call of calls) model.plan(/./, { call })
  expect(await run('Plan the shop', { ...BUILDS, allowedTools: ['Bash(ls:*)'] })).toMatchObject({ ok: true })
  expect(madeFiles()).toEqual(['src'])

  for (const call of calls) model.plan(/./, { call })
  expect(await run('Build the shop', BUILDS)).toMatchObject({ ok: true, text: 'Done.' })
  expect(madeFiles()).toEqual(['src', 'ran.txt', 'a.js'])
})
