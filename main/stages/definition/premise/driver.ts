// Stage 01 takes the user from a premise to a SPEC. An agent asks questions and writes brainstorm.md. Once that is
// approved, it asks again and writes SPEC.md. Here stand the stage's store, and what a run of it does.

import { resumeSession } from '../../../agents'
import { commitFiles, type StageFile, type Tree } from '../../../git'
import { ownVersions } from '../../../pipeline'
import type { Artifact, Run } from '../../../session/records'
import { fileOf } from '../../common/documents'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { exportToVault } from '../../common/obsidian'
import { pad2, targetOf } from '../../common/record'
import { completeRun } from '../../common/runs'
import { resumeStep, type StepDriver } from '../../common/steps'
import { stageStore } from '../../common/store'
import type { StageStore } from '../../common/store-types'
import { converse } from '../../common/turn'
import { emptyDocuments, updateCheckout, uploadChangedDocuments } from './documents'
import {
  approves,
  blank,
  DOCUMENTS,
  documentPath,
  fold,
  latestArtifact,
  phaseOf,
  type Stage01Memory,
  takeArtifacts,
  view,
  waits,
} from './memory'
import { promptOf, systemPrompt, writeAgainPrompt } from './prompts'

export const store: StageStore<'premise', Stage01Memory> = stageStore<'premise', Stage01Memory>({
  kind: 'premise',
  name: 'Premise',
  busy: 'The coding agent is still working on this stage.',
  blank,
  takeArtifacts,
  fold,
  keepOnReload: ({ pendingEdits, error, missingRepository }) => ({
    pendingEdits,
    missingRepository,
    // The error says that the user's edit isn't in the checkout yet.
    ...(pendingEdits.length && { error }),
  }),
  onLoaded: resumeStep,
  view,
  waits,
  approves,
  approvedFiles: record => Promise.all(record.artifacts.flatMap(artifact => fileFor(artifact) ?? [])),
})

/** The document as it was approved. Null: the artifact is none of the two documents. */
function fileFor(artifact: Artifact): Promise<StageFile> | null {
  const name = DOCUMENTS.find(file => file === artifact.fileName)
  return name ? fileOf(documentPath(name), artifact) : null
}

// ── What a run does ──────────────────────────────────────────────────────────────────────────────────────────────

export const driver: StepDriver<'premise', Stage01Memory> = {
  store,
  // A change of the SPEC gets a run of its own, which shows what was asked for.
  fits: (_, { params }) => params.feedback === undefined,
  async work(record, drive, tree) {
    const { run, say } = drive
    const hasPrompt = await talkToAgent(record, drive, tree)

    const changed = await uploadChangedDocuments(store, record, run)
    void exportToVault(store, record, run, changed)

    say('Committing…')
    const versions = changed.map(
      ({ file }) => `${file} v${latestArtifact(record, file)?.currentVersion ?? 1}`,
    )
    const subject = `docs(stage-${pad2(record.stage.number)}): ${versions.join(', ') || 'agent turn'}`
    const files = changed.map(({ file, content }) => ({ path: documentPath(file), content }))
    // A commit may fail: the state of the stage's branch tells the user, and the next commit takes the files along.
    await commitFiles(targetOf(record), { subject, body: lastWords(record), run }, files).catch(() => {})

    const hasNewSpec = changed.some(({ file }) => file === 'SPEC.md')
    const onlyNeedsReview = !hasPrompt && phaseOf(record) === 'spec_review'
    if (hasNewSpec || onlyNeedsReview) await handOverForReview(record, run)
  },
  async stopped(record, run) {
    if (phaseOf(record) !== 'spec_review') return false
    await handOverForReview(record, run)
    return true
  },
}

/** Tells the agent what it hasn't heard yet, and lets it work. False: there is nothing to tell it. */
async function talkToAgent(record: Stage01Memory, drive: Drive, tree: Tree): Promise<boolean> {
  const sessionId = resumeSession(record.session?.id ?? null, record.lastTurnOk)
  await updateCheckout(record)

  const unheard = promptOf(record, { isResumed: sessionId !== null })
  // After a power cut, a document that the agent had written may be empty.
  const lostDocuments = unheard === null ? await emptyDocuments(record) : []
  const prompt = lostDocuments.length ? writeAgainPrompt(lostDocuments) : unheard
  if (prompt === null) return false

  // What a new conversation is told, should this one be lost. When only documents are missing, the agent has heard everything: then all
  // has to count as unheard, or there would be nothing to tell.
  const recordToRetell = lostDocuments.length ? { ...record, heardCount: 0 } : record
  const ask = {
    purpose: 'spec',
    integrations: 'spec',
    prompt,
    anew: promptOf(recordToRetell, { isResumed: false }) ?? undefined,
    appendSystemPrompt: systemPrompt(record.stage, record.project),
    // The commands of the VASK pack allow these tools only for the turn in which they are called.
    allowedTools: ['WebSearch', 'WebFetch'],
  } as const
  await converse(store, record, drive, tree, () => ask, {
    conversation: sessionId ? { id: sessionId, model: record.session?.model ?? null } : null,
    retried: notice => line.event({ type: 'retry', ...notice }),
  })
  return true
}

/** The versions that an approval would name. */
export const versionsOf = (record: Stage01Memory) =>
  ownVersions(
    record.stage.number,
    DOCUMENTS.map(file => latestArtifact(record, file)),
  )

export const handOverForReview = (record: Stage01Memory, run: Run): Promise<void> =>
  completeRun(store, record, run, { costUsd: record.costs[run.number] ?? 0, outputs: versionsOf(record) })

/** What the user has said last, for the commit message. Null: nothing yet. */
function lastWords(record: Stage01Memory): string | null {
  const last = record.entries.findLast(({ kind }) => kind === 'user' || kind === 'answers')
  if (last?.kind === 'user') return last.text
  return last ? 'Answered the questions.' : null
}
