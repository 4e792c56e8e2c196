/*
 * Runs the whole app in a browser against a fake bridge, to check how the user and the agent write
 * to each other about a task. Each test first sets the state that the app will load, then renders,
 * and may push later states as events. The fixtures are shared between tests, so a test that needs
 * another state changes a clone.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../ui/kit/tokens.css'
import type { Stage06View } from '../../../../main/stages/build/phases/records'
import { expectAccessible } from '../../../for-tests/accessibility'
import { answer, callsOf, push } from '../../../for-tests/fake-bridge'
import { ok, openProjectScreen, refused } from '../../../for-tests/project-screen'
import { projectOf, stagesOf } from '../../../projects/pipeline/for-tests'
import { App } from '../../../ui/app/app'
import { asking, building, review } from '../for-tests'

const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * A locator is looked up anew at each use, so this one also finds the field after the form was
 * closed or the app rendered again.
 */
const field = page.getByRole('textbox', { name: 'Message to the agent' })
const shows = (state: Stage06View) => answer({ 'pipeline:stage06-state': () => ok(state) })
/**
 * Through the clone, even unchanged parts reach the app as new objects, so tests can’t pass just
 * because objects are shared.
 */
const pushes = (state: Stage06View) => push('pipeline:stage06-event', structuredClone(state))

beforeEach(() =>
  openProjectScreen('/pipeline/stage/6', {
    'pipeline:get-project': () => ok(projectOf(stagesOf(['done', 'done', 'done', 'done', 'done']))),
    'pipeline:stage06-task-log': () => ok([]),
  }),
)

/** The agent has gone on from the fourth task to the fifth. */
const nextTask = structuredClone(building)
// Indexes count from 0: `phases[1]` is phase 2, `tasks[3]` is task 024 and `tasks[4]` is 025.
nextTask.phases[1]!.tasks[3]!.status = 'done'
nextTask.phases[1]!.tasks[4]!.status = 'in_progress'
nextTask.working!.task = '025'
nextTask.focus!.task = '025'

test('a question is answered below it, and a refused answer stays', async () => {
  shows(asking)
  answer({ 'pipeline:stage06-send': () => refused('Couldn’t save to the run log: no space left') })
  await render(<App />)
  await expect.element(page.getByRole('log')).toHaveTextContent(/asks · waiting for you ?May a warden/)
  await expect.element(page.getByRole('radio', { name: 'Answer' })).toBeChecked()
  // The outer spaces matter: the message is sent trimmed, yet after a refusal the field must still
  // hold exactly what was typed.
  await field.fill(' Within a minute. ')
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('no space left')
  await expect.element(field).toHaveValue(' Within a minute. ')
  await expectAccessible()

  const answered = structuredClone(asking)
  const task = answered.phases[1]!.tasks[3]!
  task.thread.push({
    id: 'm2',
    from: 'user',
    at: new Date().toISOString(),
    text: 'Within a minute.',
    mode: 'answer',
    status: 'queued',
  })
  answer({ 'pipeline:stage06-send': () => ok(answered) })
  await button('Send to agent').click()
  await expect.element(page.getByText('answered · just now · queued')).toBeVisible()
  await expect.element(field).toHaveValue('')
  // The click moved the focus to the button. As that is inside the form, the composer gives it
  // back to the field.
  await expect.element(field).toHaveFocus()
  const message = { phase: 2, task: '024', mode: 'answer', text: 'Within a minute.' }
  // Both attempts, first by key and then by button, must have sent the same trimmed message.
  expect(callsOf('pipeline:stage06-send')).toEqual([
    ['prj_tidewatch', message],
    ['prj_tidewatch', message],
  ])
})

test('what is written while the agent works stays in sight, whatever the agent does meanwhile', async () => {
  shows(building)
  const screen = await render(<App />)
  await expect.element(button('Message the agent')).toBeVisible()
  expect(field.elements()).toEqual([])
  await button('Message the agent').click()
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard('One big button')

  pushes(nextTask)
  await expect.element(page.getByText(/^done/)).toBeVisible()
  // The agent is on task 025 by now, but the unsent words keep task 024 selected.
  await expect.element(page.getByRole('heading', { name: 'VASK-24 · Confirm an alarm' })).toBeVisible()
  await expect.element(field).toHaveFocus()

  await button('Keep a log of alarms').click()
  await expect.element(button('Message the agent')).toBeVisible()
  expect(field.elements()).toEqual([])
  // Rendering from scratch shows that the draft outlives the components and still belongs to its
  // task.
  await screen.unmount()
  shows(nextTask)
  await render(<App />)
  await button('Confirm an alarm').click()
  await expect.element(field).toHaveValue('One big button')

  await field.clear()
  await button('Keep a log of alarms').click()
  pushes(review)
  await expect.element(page.getByRole('heading', { name: 'VASK-25 · Keep a log of alarms' })).toBeVisible()
  await expect.element(field).toHaveValue('')
})

test('a new line draws nothing else again, also when the terminal is full', async () => {
  const lines = Array.from({ length: 400 }, (_, at) => ({ kind: 'text' as const, text: `line ${at}` }))
  shows({ ...building, terminal: lines })
  await render(<App />)
  const last = page.getByText('line 399', { exact: true })
  await expect.element(last).toBeInViewport()
  const kept = last.element()
  const next = [...lines.slice(1), { kind: 'text' as const, text: 'line 400' }]
  pushes({ ...building, terminal: next })
  await expect.element(page.getByText('line 400', { exact: true })).toBeInViewport()
  // Compares the DOM node itself: with the bare index as key, the text would turn up in another
  // node.
  expect(last.element()).toBe(kept)
})

test('a colleague’s message isn’t the user’s own', async () => {
  const theirs = structuredClone(asking)
  // This is the object inside the clone, not a copy, so assigning to it changes `theirs`.
  const [message] = theirs.phases[1]!.tasks[3]!.thread
  Object.assign(message!, { by: 'mbr_somebody_else' })
  shows(theirs)
  await render(<App />)
  await expect.element(page.getByRole('log')).toHaveTextContent(/A colleague ?commented/)
})
