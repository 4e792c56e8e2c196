/*
 * Asks three questions at once through a fake shell with prepared answers, and checks that each
 * waits for the one before it, and that a signal ends a question without a click.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { fakeShell } from '../for-tests/fake-shell'
import { setShell } from '../shell'
import { askPerson } from './question'

test('questions come one after the other, and one that nobody answers closes', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'question-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const shell = fakeShell(folder)
  setShell(shell)
  const never = new Promise(() => {})
  const ask = (title: string, signal?: AbortSignal) =>
    askPerson({ title, detail: 'Stage 06', yes: 'Approve', no: 'Not now', signal })
  const back = new AbortController()
  // Answers are button numbers: 1 is "Approve", 0 is "Not now". The second never comes, so only
  // the signal can end that question.
  shell.answers.push(1, never, 0)
  const answers = [ask('First'), ask('Second', back.signal), ask('Third')]
  await vi.waitFor(() => expect(shell.warnings.map(({ message }) => message)).toEqual(['First', 'Second']))
  back.abort()
  expect(await Promise.all(answers)).toEqual(['yes', 'late', 'no'])
  expect(await ask('Too late', back.signal)).toBe('late')
  // The question that was taken back beforehand opened no dialog, so the count stays at three.
  expect(shell.warnings).toHaveLength(3)
  expect(shell.warnings[0]).toMatchObject({ buttons: ['Not now', 'Approve'], cancel: 0 })
})
