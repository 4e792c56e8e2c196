// Stage 01 takes the user from a premise to a SPEC: a conversation with an agent that asks, writes brainstorm.md, asks
// again, and writes SPEC.md.

import { AGENT_NAME, chooseAgent, resumeSession, stageIntegrations } from '../../../agents'
import type { Env } from '../../../core/platform'
import { commitStage } from '../../../git'
import { ownVersions } from '../../../pipeline'
import type { Run } from '../../../session/records'
import { line } from '../../common/log'
import { exportToVault } from '../../common/obsidian'
import { review } from '../../common/runs'
import { pad2, targetOf } from '../../common/stage-record'
import { isLeftOpen, resume, type StepDriver } from '../../common/steps'
import { type StageStore, stageStore } from '../../common/store'
import { turn } from '../../common/turn'
import type { Job } from '../../common/work'
import { bringIn, uploadDocuments } from './documents'
import {
  blank,
  DOCUMENTS,
  fold,
  journal,
  latestArtifact,
  phaseOf,
  place,
  type Stage01Memory,
  view,
} from './memory'
import { promptOf, systemPrompt } from './prompts'
import type { Stage01View } from './records'

export const store: StageStore<Stage01Memory, Stage01View> = stageStore<Stage01Memory, Stage01View>({
  kind: 'premise',
  name: 'Premise',
  blank,
  place,
  load: r => resume(store, r, fold),
  keep: ({ edited, error, missingRepository }) => ({
    edited,
    missingRepository,
    ...(edited.length && { error }),
  }),
  unsettled: isLeftOpen,
  view,
})

export const driver: StepDriver<Stage01Memory, Stage01View> = {
  ...journal,
  store,
  fits: (_, { params }) => params.feedback === undefined,
  async work(r, run, job, env) {
    const resumed = resumeSession(r.session?.id ?? null, r.lastTurnOk)
    const prompt = promptOf(r, resumed !== null)
    await bringIn(r, env)
    if (prompt !== null) await converse(r, run, job, env, { prompt, sessionId: resumed })
    const changed = await uploadDocuments(r, run)
    void exportToVault(store, r, run, changed, fold)
    job.say('Committing…')
    const files = changed.map(({ file }) => `${file} v${latestArtifact(r, file)?.currentVersion ?? 1}`)
    const subject = `docs(stage-${pad2(r.stage.number)}): ${files.join(', ') || 'agent turn'}`
    await commitStage(targetOf(r), { subject, body: lastWords(r), run }, { env })
    const isNew = changed.some(({ file }) => file === 'SPEC.md')
    if (isNew || (prompt === null && phaseOf(r) === 'spec_review')) await toReview(r, run)
  },
  async stopped(r, run) {
    if (phaseOf(r) !== 'spec_review') return false
    await toReview(r, run)
    return true
  },
}

async function converse(
  r: Stage01Memory,
  run: Run,
  job: Job,
  env: Env,
  { prompt, sessionId }: { prompt: string; sessionId: string | null },
): Promise<void> {
  const { project, stage } = r
  const cwd = targetOf(r).checkout.path
  const agent = await chooseAgent(r.session?.id ?? null, env, stage.tools, r.session?.model)
  const name = AGENT_NAME[agent.engine]
  const integrations = await stageIntegrations({ project, stage, cwd, env, purpose: 'spec' })
  job.say(`${name} is thinking…`)
  try {
    const options = integrations.apply({
      agent,
      cwd,
      prompt,
      sessionId,
      env,
      record: { runId: run.id, purpose: 'spec' },
      appendSystemPrompt: systemPrompt(stage),
      // The commands allow them for their own turn alone.
      allowedTools: ['WebSearch', 'WebFetch'],
    })
    await turn(driver, r, run, job, options, {
      writing: `${name} is writing…`,
      retried: notice => line.event({ type: 'retry', ...notice }),
    })
  } finally {
    await integrations.dispose()
  }
}

export const versionsOf = (r: Stage01Memory) =>
  ownVersions(
    r.stage.number,
    DOCUMENTS.map(file => latestArtifact(r, file)),
  )

export const toReview = (r: Stage01Memory, run: Run): Promise<void> =>
  review(store, r, run, { costUsd: r.costs[run.number] ?? 0, outputs: versionsOf(r) })

/** What the commit tells of the conversation. */
function lastWords(r: Stage01Memory): string | null {
  const last = r.entries.findLast(({ kind }) => kind === 'user' || kind === 'answers')
  if (last?.kind === 'user') return last.text
  return last ? 'Answered the questions.' : null
}
