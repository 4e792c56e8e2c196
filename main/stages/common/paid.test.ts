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
  const start = () => {
    const from = join(folder, `${starts++}`)
    const to = join(folder, `${starts}`)
    if (starts > 1) cpSync(from, to, { recursive: true })
    setShell(fakeShell(to))
  }
  let asked = 0
  const ask = async (question: string, text = '', ok = true) => {
    const turn = async () => ({ ok, text: `${++asked}${text}` }) as AgentTurnResult
    return (await askOnce(record, question, turn)).text
  }

  start()
  expect([await ask('a'), await ask('a'), await ask('b'), await ask('c', '', false)]).toEqual([
    '1',
    '2',
    '3',
    '4',
  ])
  start()
  expect([await ask('b'), await ask('b'), await ask('c')]).toEqual(['3', '5', '6'])
  // Killed once more before anything came of it.
  start()
  expect(await ask('b')).toBe('3')
  settleAnswers(record)
  expect(await ask('a')).toBe('7')
  settleAnswers(record)

  remember('API_KEY', 'correct horse')
  await ask('d', ': correct horse')
  start()
  expect(await ask('a')).toBe('9')
  expect(await ask('d')).toBe('10')

  // What can't be removed holds up no work.
  const file = join(folder, `${starts}`, 'answers', 'nobody', 'prj_1-6.json')
  rmSync(file)
  mkdirSync(file)
  settleAnswers(record)
  expect(existsSync(file)).toBe(false)
})
