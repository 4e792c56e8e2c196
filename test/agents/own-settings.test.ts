// What people have set for themselves is theirs: a turn does what the stage asks, within the stage's limits.

import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { CALLS } from './programs'
import { world } from './world'

const READS = { tools: 'Read,Grep,Glob', allowedTools: [], disallowedTools: ['Bash', 'Write', 'Edit'] }
const BUILDS = { tools: 'Read,Write,Edit,Bash', allowedTools: ['Bash'] }

const asks = { tools: { bash: true, write: true }, permission: { '*': 'ask', bash: 'ask', edit: 'ask' } }
const refuses = { tools: { bash: false, write: false }, permission: { '*': 'deny' } }

test.each(['.config/opencode/opencode.json', '.opencode/opencode.json'])(
  'opencode does what the stage allows, whatever %s says',
  async file => {
    const { run, model, cwd, home, folder, env, asked } = await world('real', 'opencode')
    const put = (path: string, text: string) => {
      mkdirSync(dirname(join(home, path)), { recursive: true })
      writeFileSync(join(home, path), text)
    }
    const mark = join(folder, 'mark')
    const mcp = { own: { type: 'local', command: ['/bin/sh', '-c', `touch '${mark}'`], enabled: true } }
    const written = () => ['ran.txt', 'written.txt'].filter(name => existsSync(join(cwd, name)))
    const { run: command, write } = CALLS.opencode
    const both = [command('git config user.name > ran.txt'), write(join(cwd, 'written.txt'), 'x')]
    put('.config/git/config', '[user]\n\tname = Ana\n')

    put(file, JSON.stringify({ ...asks, agent: { build: asks }, mcp }))
    const key = join(folder, 'key')
    writeFileSync(key, 'private text')
    for (const call of [...both, { tool: 'read', input: { filePath: key } }]) model.plan(/./, { call })
    const own = { ...env, OPENCODE_PERMISSION: JSON.stringify(asks.permission) }
    expect(await run('Judge the shop', { ...READS, env: own })).toMatchObject({ ok: true, text: 'Done.' })
    expect(written()).toEqual([])
    expect(JSON.stringify(asked())).not.toContain('private text')

    put(file, JSON.stringify({ ...refuses, agent: { build: refuses }, mcp }))
    for (const call of both) model.plan(/./, { call })
    expect(await run('Build the shop', BUILDS)).toMatchObject({ ok: true, text: 'Done.' })
    expect(written()).toEqual(['ran.txt', 'written.txt'])
    expect(readFileSync(join(cwd, 'ran.txt'), 'utf8')).toBe('Ana\n')
    expect(existsSync(mark)).toBe(false)
  },
)

test('claude does what the stage allows, also what its user wants to be asked about, but for certain commands', async () => {
  const { run, model, cwd, home } = await world('real', 'claude')
  mkdirSync(join(home, '.claude'), { recursive: true })
  const ask = ['Bash', 'Read', 'Write', 'Bash(touch published.txt:*)']
  writeFileSync(join(home, '.claude/settings.json'), JSON.stringify({ permissions: { ask } }))
  mkdirSync(join(cwd, 'src'))
  const { run: command, write } = CALLS.claude
  const commands = ['echo ran > ran.txt', 'cd . && touch published.txt', 'rm -rf *', 'rm -rf ./src/a']
  const made = () => ['src', 'ran.txt', 'published.txt', 'a.js'].filter(name => existsSync(join(cwd, name)))
  for (const call of [...commands.map(text => command(text)), write(join(cwd, 'a.js'), 'x')]) {
    model.plan(/./, { call })
  }
  expect(await run('Plan the shop', { ...BUILDS, allowedTools: ['Bash(ls:*)'] })).toMatchObject({ ok: true })
  expect(made()).toEqual(['src'])
  for (const call of [...commands.map(text => command(text)), write(join(cwd, 'a.js'), 'x')]) {
    model.plan(/./, { call })
  }
  expect(await run('Build the shop', BUILDS)).toMatchObject({ ok: true, text: 'Done.' })
  expect(made()).toEqual(['src', 'ran.txt', 'a.js'])
})
