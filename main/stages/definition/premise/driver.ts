// Stage 01 takes the user from a premise to a SPEC: a conversation with an agent that asks, writes brainstorm.md, asks
// again, and writes SPEC.md.

import { resumeSession } from '../../../agents'
import { commitFiles, type StageFile } from '../../../git'
import { ownVersions } from '../../../pipeline'
import type { Artifact, Run } from '../../../session/records'
import { fileOf } from '../../common/documents'
import { line } from '../../common/log'
import { exportToVault } from '../../common/obsidian'
import { pad2, targetOf } from '../../common/record'
import { completeRun } from '../../common/runs'
import { resumeStep, type StepDriver } from '../../common/steps'
import { stageStore } from '../../common/store'
import type { StageStore } from '../../common/store-types'
import { converse } from '../../common/turn'
import { bringIn, emptied, uploadDocuments } from './documents'
import {
  approves,
  blank,
  DOCUMENTS,
  fold,
  latestArtifact,
  pathOf,
  phaseOf,
  type Stage01Memory,
  takeArtifacts,
  view,
  waits,
} from './memory'
import { promptOf, systemPrompt, writeAgain } from './prompts'

export const store: StageStore<'premise', Stage01Memory> = stageStore<'premise', Stage01Memory>({
  kind: 'premise',
  name: 'Premise',
  busy: 'The coding agent is still working on this stage.',
  blank,
  takeArtifacts,
  fold,
  keepOnReload: ({ edited, error, missingRepository }) => ({
    edited,
    missingRepository,
    ...(edited.length && { error }),
  }),
  onLoaded: resumeStep,
  view,
  waits,
  approves,
  approvedFiles: record => Promise.all(record.artifacts.flatMap(artifact => fileFor(artifact) ?? [])),
})

function fileFor(artifact: Artifact): Promise<StageFile> | null {
  const name = DOCUMENTS.find(file => file === artifact.fileName)
  return name ? fileOf(pathOf(name), artifact) : null
}

export const driver: StepDriver<'premise', Stage01Memory> = {
  store,
  fits: (_, { params }) => params.feedback === undefined,
  async work(record, drive, tree) {
    const { run, say } = drive
    const resumed = resumeSession(record.session?.id ?? null, record.lastTurnOk)
    await bringIn(record)
    const said = promptOf(record, resumed !== null)
    // The agent has nothing left to hear, and what it had written is lost.
    const lost = said === null ? await emptied(record) : []
    const prompt = lost.length ? writeAgain(lost) : said
    if (prompt !== null) {
      const ask = {
        purpose: 'spec',
        integrations: 'spec',
        prompt,
        anew: promptOf(lost.length ? { ...record, heard: 0 } : record, false) ?? undefined,
        appendSystemPrompt: systemPrompt(record.stage, record.project),
        // The commands allow them for their own turn alone.
        allowedTools: ['WebSearch', 'WebFetch'],
      } as const
      await converse(store, record, drive, tree, () => ask, {
        conversation: resumed ? { id: resumed, model: record.session?.model ?? null } : null,
        retried: notice => line.event({ type: 'retry', ...notice }),
      })
    }
    const changed = await uploadDocuments(store, record, run)
    void exportToVault(store, record, run, changed)
    say('Committing…')
    const names = changed.map(({ file }) => `${file} v${latestArtifact(record, file)?.currentVersion ?? 1}`)
    const subject = `docs(stage-${pad2(record.stage.number)}): ${names.join(', ') || 'agent turn'}`
    const files = changed.map(({ file, content }) => ({ path: pathOf(file), content }))
    // The stage's branch tells of a commit that fails, and the next one takes it along.
    await commitFiles(targetOf(record), { subject, body: lastWords(record), run }, files).catch(() => {})
    const isNew = changed.some(({ file }) => file === 'SPEC.md')
    if (isNew || (prompt === null && phaseOf(record) === 'spec_review')) await toReview(record, run)
  },
  async stopped(record, run) {
    if (phaseOf(record) !== 'spec_review') return false
    await toReview(record, run)
    return true
  },
}

export const versionsOf = (record: Stage01Memory) =>
  ownVersions(
    record.stage.number,
    DOCUMENTS.map(file => latestArtifact(record, file)),
  )

export const toReview = (record: Stage01Memory, run: Run): Promise<void> =>
  completeRun(store, record, run, { costUsd: record.costs[run.number] ?? 0, outputs: versionsOf(record) })

/** What the commit tells of the conversation. */
function lastWords(record: Stage01Memory): string | null {
  const last = record.entries.findLast(({ kind }) => kind === 'user' || kind === 'answers')
  if (last?.kind === 'user') return last.text
  return last ? 'Answered the questions.' : null
}
