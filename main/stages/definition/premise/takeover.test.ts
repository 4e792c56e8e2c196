/*
 * Plays a change of computers by emptying the agent's list of sessions between its question and
 * the answer, then checks what the next turn is told.
 */
import { expect, test, vi } from 'vitest'
import { must } from '../../../session/for-tests'
import { testStages } from '../../for-tests'
import { stage01 } from './operations'

test('an answer on another computer reaches an agent that knows what was said before', async () => {
  const t = await testStages()
  const idle = () => vi.waitFor(() => expect(stage01.peek(t.id)?.working).toBe(null), { interval: 20 })
  t.planTurn(/vask:start/, [{ say: 'Who comes first?' }])
  must(await stage01.start(t.id))
  await idle()
  // The agent's sessions are on the first computer.
  t.set('claude', { sessions: [] })
  t.planTurn(/My answers/, [
    { write: '.vask/specs/brainstorm.md', content: '# Tickets\n' },
    { say: 'Read it.' },
  ])
  must(await stage01.answer(t.id, [{ id: 'q1', question: 'Who comes first?', answer: 'Small clubs' }]))
  await idle()
  expect(stage01.peek(t.id)).toMatchObject({ phase: 'brainstorm_review', error: null })
  // The prompt repeats the opening command before the answers, with the question beside its
  // answer, because an agent without the earlier session knows neither.
  expect(t.turns().at(-1)?.prompt).toBe(
    '/vask:start Sell tickets at the door\n\nMy answers:\n\n1. Who comes first?\n   Small clubs',
  )
})
