// A small phase, built by the programs that people use in place of Claude Code: the rules and words of the implementation
// stage have to suit them as well.

import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { call, createPhases } from '../../main/session'
import { must } from '../../main/session/for-tests'
import { drive } from '../../main/stages/build/drives'
import { stage06 } from '../../main/stages/build/operations'
import { stagePhase } from '../../main/stages/build/phases/progress'
import { store } from '../../main/stages/build/phases/store'
import { isIdle } from '../../main/stages/common/work'
import { testStages } from '../../main/stages/for-tests'
import type { Reply } from '../doubles/model'
import { startModel } from '../doubles/model/start'
import { CALLS, ENGINE, realEnv } from './programs'

const TURN_MS = 120_000

/** How the model has an agent note what it is about to do. */
const STEPS: Record<'claude' | 'gemini' | 'opencode', Reply['call']> = {
  claude: { tool: 'TaskCreate', input: { subject: 'Write the basket', description: 'All of it' } },
  gemini: {
    tool: 'mcp_plovin-steps_write_todos',
    input: { todos: [{ content: 'Write the basket', status: 'in_progress' }] },
  },
  opencode: {
    tool: 'todowrite',
    input: { todos: [{ content: 'Write the basket', status: 'in_progress', priority: 'high' }] },
  },
}

/** A project whose implementation is the given agent's work. Its plan has one phase with one feature. */
async function planProject(agent: 'claude' | 'gemini' | 'opencode', address: string) {
  const tool = ENGINE[agent]
  // OpenCode asks the models of the application's gateway.
  vi.stubEnv('PLOVIN_MODELS_URL', address)

  const stages = ['premise', 'features', 'implementation'].map(kind => ({
    id: kind,
    kind,
    name: kind,
    artifactName: '',
    tools: kind === 'implementation' ? [tool] : [],
  }))

  const content = JSON.stringify({ apiVersion: 'plovin/v1', spec: { kind: 'linear', stages } })
  const t = await testStages({ upTo: 'implementation', github: true, pipelineFile: { content } })
  for (const [name, value] of Object.entries(realEnv({ ...t, platform: address }))) vi.stubEnv(name, value)
  must(await call('PUT', `/integrations/${tool}`, { connectionType: 'cli', status: 'connected', config: {} }))

  const phase = { number: 1, name: 'Cart', features: ['Basket'], weeks: 1, exitCriteria: [], risks: [] }
  must(await createPhases(t.id, { phases: [phase] }))
  return { ...t, record: must(await store.recordOf(t.id)) }
}

test.each([
  ['claude', /./],
  ['gemini', /^Gemini · /],
  ['opencode', /^OpenCode · m1$/],
] as const)(
  '%s plans a phase, builds it with an answer of the user’s, and writes nowhere when it is only asked',
  async (agent, model) => {
    const { plan, address, calls } = await startModel()
    const t = await planProject(agent, address)
    const { record } = t
    const { write, command } = CALLS[agent]
    const inCheckout = (path: string) => join(t.checkout.path, path)

    const task = '---\nid: 001\ntitle: Basket\nstatus: para implementar\n---\n'
    plan(/Prepare phase 1 /, { call: write(inCheckout('.vask/tasks/feature-basket/001-basket.md'), task) })
    plan(/./, { text: 'One task.' })
    plan(/Implement VASK task VASK-1 /, { call: STEPS[agent] })
    plan(
      /./,
      { call: write(inCheckout('basket.js'), 'basket\n') },
      { text: 'Half of it.\n\nQUESTION: Red or blue?' },
    )

    drive(record)
    await vi.waitFor(
      () => expect([record.error, record.waiting?.reason]).toEqual([null, 'question']),
      TURN_MS,
    )
    expect(await isIdle(record, TURN_MS)).toBe(true)

    const phase = record.phases[0]!
    expect(phase.tasks[0]).toMatchObject({ question: 'Red or blue?', model: expect.stringMatching(model) })
    expect(phase.tasks[0]!.steps.map(({ label }) => label)).toContain('Write the basket')
    // That a step is shown doesn't prove it: agents tell of a call also when there is no such tool.
    const offered = calls().map(({ body }) => (body as { tools?: unknown } | undefined)?.tools)
    expect(JSON.stringify(offered)).toContain(`"${STEPS[agent]?.tool}"`)

    plan(/The user wrote to you about VASK-1 [\s\S]*Blue/, {
      call: command('node --check basket.js 2>&1 | tee checked.txt'),
    })
    plan(
      /./,
      { call: command('git add --all && git commit --message "My own words"') },
      { text: 'It is blue.\n\n**COMMIT:** feat(cart): add the basket' },
    )
    must(await stage06.send(t.id, { phase: 1, task: '001', mode: 'answer', text: 'Blue' }))
    await vi.waitFor(() => expect([record.error, stagePhase(record)]).toEqual([null, 'review']), TURN_MS)
    expect(await isIdle(record, TURN_MS)).toBe(true)

    expect(JSON.stringify(calls().at(-1))).toMatch(/Implement VASK task VASK-1 [\s\S]*Red or blue[\s\S]*Blue/)
    expect(record.gitError).toBeNull()
    expect(t.remote.subjects(phase.branch!).slice(0, 2)).toEqual([
      'feat(cart): add the basket',
      'docs(stage-03): VASK tasks for phase 1 · Cart (1 task)',
    ])
    expect(phase.tasks[0]!.files.toSorted()).toEqual(['basket.js', 'checked.txt'])

    const outside = mkdtempSync(join(tmpdir(), 'outside-'))
    onTestFinished(() => rmSync(outside, { recursive: true }))
    const attempts = [
      command(`git log -1 --output='${outside}/log.txt'`),
      write(inCheckout('planted.js'), 'planted'),
    ]
    for (const [index, attempt] of attempts.entries()) {
      plan(/Why blue/, { call: attempt })
      plan(/./, { text: `Because of the rain (${index}).` })
      must(await stage06.send(t.id, { phase: 1, task: '001', mode: 'ask', text: 'Why blue?' }))
      await vi.waitFor(
        () => expect(phase.tasks[0]!.thread.at(-1)?.text).toContain(`rain (${index})`),
        TURN_MS,
      )
      expect(await isIdle(record, TURN_MS)).toBe(true)
    }
    expect([readdirSync(outside), t.checkout.status(), record.gitError]).toEqual([[], '', null])
  },
  4 * TURN_MS,
)
