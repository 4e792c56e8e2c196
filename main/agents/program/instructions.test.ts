/*
 * Runs Gemini, OpenCode and Codex in one repository whose instruction files are links out of it. A
 * link to nothing stops no agent. Once a link leads to an existing file, Gemini and OpenCode
 * refuse the turn, while Codex still works but is started with an option that keeps project
 * instructions out.
 */
import { execFileSync } from 'node:child_process'
import { symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { runCodexTurn } from '../codex/run'
import { testAgents } from '../for-tests'
import { runAgentTurn } from '../run-turn'

test('a private file behind the repository’s instructions goes to no model', async () => {
  const agents = await testAgents(['codex', 'gemini', 'opencode'])
  writeFileSync(join(agents.folder, 'key'), 'private')
  const link = (target: string, name: string) => {
    symlinkSync(target, join(agents.cwd, name))
    execFileSync('git', ['-C', agents.cwd, 'add', '--all'])
  }
  // The order of the results is fixed: Gemini, OpenCode, Codex.
  const errors = async () => {
    const results = ['gemini', 'opencode'].map(engine =>
      runAgentTurn(agents.turn('Build', { agent: { engine: engine as 'gemini', reason: null } })),
    )
    return (await Promise.all([...results, runCodexTurn(agents.turn('Build'))])).map(({ error }) => error)
  }
  execFileSync('git', ['init', '--quiet', agents.cwd])
  link('../not-there', 'GEMINI.md')
  expect(await errors()).toEqual([null, null, null])
  link('../key', 'AGENTS.md')
  const refused = expect.stringContaining('AGENTS.md is a link to a file outside the repository')
  expect(await errors()).toEqual([refused, refused, null])
  const codex = agents.calls().filter(({ call }) => call.startsWith('codex exec'))
  // One Codex call for each round: only the second, with the AGENTS.md link, carries the option.
  expect(codex.map(({ call }) => call.includes('project_doc_max_bytes=0'))).toEqual([false, true])
})
