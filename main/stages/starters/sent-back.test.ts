/*
 * Plays a project in which testing sends its work back to the build plan, and checks what the
 * plan's agent is then asked. A run of stage 7 gets a check with one finding and is then moved to
 * `needs_review`; that queues stage 5, whose next prompt has to carry the finding.
 */
import { expect, test, vi } from 'vitest'
import { STANDARD } from '../../../services/pipeline/template-store'
import { getProject, patchRun, startRun } from '../../session'
import { must } from '../../session/for-tests'
import { createCheck, createFindings } from '../build/findings/client'
import { stage05 } from '../build/plan/operations'
import { testStages } from '../for-tests'

/** Testing sends what it finds back to the build plan. */
const RETURN = { action: 'return', returnToStageId: 'phase_breakdown', maxAttempts: 3 }
const PIPELINE = JSON.stringify({
  apiVersion: 'plovin/v1',
  spec: {
    kind: 'loop',
    stages: STANDARD,
    loop: {
      reentryStageId: 'features',
      phases: [{ id: 'test', name: 'Test', stageIds: ['testing'], onFailure: RETURN }],
    },
  },
})

test('an agent that makes a result anew is told what a later stage has found', async () => {
  const t = await testStages({ upTo: 'testing', pipelineFile: { content: PIPELINE } })
  const run = must(await startRun(t.id, 7, { trigger: 'user' }))
  const check = must(await createCheck(run.id, { toolId: 'semgrep', name: 'Semgrep', status: 'running' }))
  const none = { rule: null, snippet: null, fixHint: null }
  const finding = { severity: 'high', title: 'Nobody can pay', file: 'pay.js', line: 12, ...none } as const
  must(await createFindings(check.id, [finding]))
  must(await patchRun(run.id, { status: 'needs_review' }))
  // Index 4 is stage 5. It is queued before anything here has touched that stage.
  expect(must(await getProject(t.id)).stages[4]?.status).toBe('queued')

  must(await stage05.state(t.id))
  // `null` and not undefined: the wait also goes on while the stage has no view yet.
  await vi.waitFor(() => expect(stage05.peek(t.id)?.working).toBe(null), { interval: 50 })
  const asked = t.turns().at(-1)?.prompt
  expect(asked).toContain('Stage 07 · Testing has sent this back')
  // The finding's file and line are joined: `pay.js` and 12 give `pay.js:12`.
  expect(asked).toContain('Nobody can pay (pay.js:12)')
})
