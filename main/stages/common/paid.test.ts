// Answers of agents that were paid for, and outlive the application.

import { cpSync, existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { AgentTurnResult } from '../../agents'
import { fakeShell } from '../../core/for-tests/fake-shell'
import { remember } from '../../core/process'
import { setShell } from '../../core/shell'
import { askOnce, settleAnswers } from './paid'
import type { StageRecord } from './record'

const record = { project: { id: 'prj_1' }, stage: { number: 6 }, workspaceId: null } as StageRecord

test('after a kill an answer is given once more to the same question, and to nobody else', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'paid-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  let starts = 0
  /** A new application begins with what the last one had on disk: nothing of its memory. */
  const start = () => {
    const from = join(folder, `${starts++}`)
    const to = join(folder, `${starts}`)
    if (starts > 1) cpSync(from, to, { recursive: true })
    setShell(fakeShell(to))
  }
  let turns = 0
  /** The agent answers with the number of its turn. */
  const ask = async (question: string, { text = '', ok = true } = {}) => {
    const turn = async () => ({ ok, text: `${++turns}${text}` }) as AgentTurnResult
    return (await askOnce(record, question, turn)).text
  }

  start()
  expect([await ask('a'), await ask('a'), await ask('b'), await ask('c', { ok: false })]).toEqual([
    '1',
    '2',
    '3',
    '4',
  ])
  start()
  expect([await ask('b'), await ask('b'), await ask('c')]).toEqual(['3', '5', '6'])

  // The application was killed once more before anything came of the answer.
  start()
  expect(await ask('b')).toBe('3')
  settleAnswers(record)
  expect(await ask('a')).toBe('7')
  settleAnswers(record)

  // An answer with a secret isn't written to disk.
  remember('API_KEY', 'correct horse')
  await ask('d', { text: ': correct horse' })
  start()
  expect(await ask('a')).toBe('9')
  expect(await ask('d')).toBe('10')

  // Something else in the file's place holds up no work.
  const file = join(folder, `${starts}`, 'answers', 'nobody', 'prj_1-6.json')
  rmSync(file)
  mkdirSync(file)
  settleAnswers(record)
  expect(existsSync(file)).toBe(false)
})
