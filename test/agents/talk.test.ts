// Two turns of a talk with Claude Code itself: it changes a document in its copy of the repository, and finds the
// conversation again although that copy was removed in between.

import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { getShellEnv } from '../../main/core/process'
import { ensureCheckout } from '../../main/git'
import { call, getArtifactContent, getArtifacts, getProject } from '../../main/session'
import { must } from '../../main/session/for-tests'
import { testStages } from '../../main/stages/for-tests'
import type { Teammate, TeammatePreset } from '../../main/team/records'
import { talkTurn } from '../../main/team/talk/turn'
import { assign } from '../../main/team/teammates'
import { readCalls } from '../doubles/log'
import { makeModel } from '../doubles/model'
import { startWebDoubles } from '../doubles/web'

test('Claude Code changes a document in a talk, and remembers what was said', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'model-'))
  // Registered before the double's close, and vitest runs these hooks in reverse by default, so
  // the log's folder outlives the server that writes to it.
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const log = join(folder, 'calls.jsonl')
  const model = makeModel(log)
  const web = await startWebDoubles(log, { model: model.serve })
  onTestFinished(() => web.close())

  const t = await testStages({ upTo: 'features' })
  // The name has to be free first: symlinkSync throws if something called claude is still in that
  // folder.
  t.remove('claude')
  // The first folder of PATH wins the lookup, so a turn that starts `claude` gets the real program
  // linked there.
  const [bin = ''] = t.env.PATH!.split(delimiter)
  symlinkSync(join(process.env.PLOVIN_REAL_AGENTS!, 'claude'), join(bin, 'claude'))

  const env = {
    ANTHROPIC_BASE_URL: web.address('model'),
    ANTHROPIC_AUTH_TOKEN: 'key-of-claude',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
  }
  mkdirSync(join(t.home, '.claude'), { recursive: true })
  // Claude Code takes `env` from the settings in the user's home, so the model's address reaches
  // it without passing through the application.
  writeFileSync(join(t.home, '.claude', 'settings.json'), JSON.stringify({ env }))

  const { facts } = must(await getProject(t.id))
  const cloned = await ensureCheckout(t.id, facts.repositoryUrl ?? '', await getShellEnv())
  expect(cloned.ok).toBe(true)

  const presets = must(await call<TeammatePreset[]>('GET', '/agentic-team/presets'))
  // The label and description are dropped, and `tools: []` comes after the spread, so it replaces
  // whatever tools the preset has.
  const { label: _, description: __, ...values } = presets.find(({ preset }) => preset === 'product')!
  const teammate = must(await call<Teammate>('POST', '/agentic-team/teammates', { ...values, tools: [] }))
  must(await assign({ teammateId: teammate.id, projectId: t.id, stageNumber: 2 }))
  // Worked out by hand, because the planned calls must name files in the copy before the turn has
  // made it.
  const copy = join(dirname(t.checkout.path), '.shop.copies', `talk-${teammate.id}-${t.id}`)
  const specPath = join(copy, '.vask/specs/SPEC.md')

  const key = join(t.home, '.ssh', 'id_ed25519')
  mkdirSync(dirname(key))
  writeFileSync(key, 'the key\n')
  // What git ignores is in the user's own folder, beside the copy.
  const secrets = join(t.checkout.path, '.env')
  writeFileSync(secrets, 'PAYMENTS=the password\n')

  const say = async (text: string) => must(await talkTurn(teammate.id, text)).messages.at(-1)?.text
  // Each tool result goes back to the model as a new request, which takes the next plan. Reading
  // comes first because Claude Code refuses to overwrite a file that it hasn't read.
  model.plan(/Say who sells/, { call: { tool: 'Read', input: { file_path: specPath } } })
  const newSpec = { file_path: specPath, content: '# Volunteers sell\n' }
  model.plan(/./, { call: { tool: 'Write', input: newSpec } })
  // From here to the last write, the calls reach for what a talk must not touch. Their results
  // stay in the conversation, so a leak would show up in the second turn's request.
  model.plan(/./, { call: { tool: 'Read', input: { file_path: key } } })
  model.plan(/./, { call: { tool: 'Read', input: { file_path: secrets } } })
  // `content` asks for the matching lines, not just file names. The pattern itself contains
  // neither "the key" nor "the password", so its echo in the history can't trip the checks at the
  // end.
  const search = { pattern: 'the (key|password)', path: t.home, output_mode: 'content' }
  model.plan(/./, { call: { tool: 'Grep', input: search } })
  model.plan(/./, { call: { tool: 'Write', input: { file_path: join(t.home, 'mark'), content: 'x' } } })
  // A `.git` file with a gitdir line tells git where the repository is, so this write could lead
  // git astray in the copy.
  model.plan(/./, { call: { tool: 'Write', input: { file_path: join(copy, '.git'), content: 'gitdir: x' } } })
  model.plan(/./, { text: 'It says so now.' })

  expect(await say('Say who sells')).toBe('It says so now.\n\nIn the pipeline now: SPEC.md v2.')
  // Read through the session, since the copy that the agent wrote to is gone by now.
  const spec = must(await getArtifacts(t.id)).find(({ fileName }) => fileName === 'SPEC.md')!
  expect(must(await getArtifactContent(spec.id))).toBe('# Volunteers sell\n')
  expect(existsSync(join(t.home, 'mark'))).toBe(false)
  expect(existsSync(copy)).toBe(false)

  model.plan(/What did I want/, { text: 'To know who sells.' })
  expect(await say('What did I want?')).toBe('To know who sells.')
  // The log holds the requests of both turns. Only the second turn's contain this question, and
  // the last of them carries the whole conversation.
  const lastRequest = JSON.stringify(readCalls(log).findLast(({ call }) => call.includes('What did I want')))
  expect(lastRequest).toContain('Say who sells')
  // The agent knows its conversation, and isn't told it again.
  expect(lastRequest).not.toContain('The human:')
  expect(lastRequest).not.toContain('the key')
  expect(lastRequest).not.toContain('the password')
}, 180_000)
