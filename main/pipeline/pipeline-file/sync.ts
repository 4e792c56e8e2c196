// Compares a project's pipeline with the pipeline file in its repository. When the project has changed, the file is
// written anew. When somebody has edited the file, that waits for the user's decision.

import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import { type Checkout, findCheckout, isReadOnly } from '../../git'
import { activeWorkspaceId, checkPipelineFile, getProject, may, pipelineFileWritten } from '../../session'
import type { FileCheck, Project } from '../../session/records'
import { issuesOf } from '../templates/issues'
import { type BaseFile, findWaitingProposal, readBaseFile, writeBaseFile } from './base-file'
import type { Proposal } from './proposal'
import type { PipelineFileState } from './records'
import { blankState, publish, publishChange } from './states'

/** For so long, a service that is too old for pipeline files isn't asked again. */
const UNSUPPORTED_MS = 600_000
/** So often the file is compared again because it has changed before it could be written. */
const MAX_ROUNDS = 3

/** Codes that say that there is nothing to compare yet. Nothing is wrong then. */
const NOTHING_YET = ['no_remote', 'no_base']

/** The file that the user has seen, and wants to be replaced by the project's pipeline. */
export interface SeenFile {
  /** Git's id of the file's content. Null: there was no file. */
  blob: string | null
}

/** When the service has said that it knows no pipeline files, by workspace. */
const unsupportedSince = new Map<string | null, number>()

/** Compares once, and writes the file if need be. Each step is shown on the screens, and the last state is the answer. */
export async function runSync(projectId: string, keep?: SeenFile): Promise<PipelineFileState> {
  const end = (error: string | null) => publishChange(projectId, { busy: null, error })
  const refusedAt = unsupportedSince.get(activeWorkspaceId())
  if (refusedAt && Date.now() - refusedAt < UNSUPPORTED_MS) {
    return publishChange(projectId, { unsupported: true, busy: null, error: null })
  }
  const checkout = await findCheckout(projectId)
  if (!checkout) return publish({ ...blankState(projectId), checkedAt: new Date().toISOString() })
  const project = await getProject(projectId)
  if (!project.ok) return end(project.error.message)

  publishChange(projectId, {
    unsupported: false,
    checkout: checkout.display,
    busy: `Checking ${PIPELINE_FILE_PATH}…`,
    error: null,
  })

  let seenFile = keep
  for (let round = 0; round < MAX_ROUNDS; round++) {
    const read = await readBaseFile(project.data, checkout)
    if (!read.ok) return end(NOTHING_YET.includes(read.error.code) ? null : read.error.message)
    const file = read.data

    const check = await checkPipelineFile(projectId, file.content, file.commit)
    if (!check.ok && check.error.code === 'pipeline_file_unsupported') {
      unsupportedSince.set(activeWorkspaceId(), Date.now())
      return publish({ ...blankState(projectId), unsupported: true })
    }
    if (!check.ok) return end(check.error.message)

    const canWrite = (await may('canApproveDocuments')) ?? false
    const state = stateOf(project.data, checkout, file, check.data, canWrite)
    if (!isToBeWritten(state, file, seenFile) || (!seenFile && isReadOnly(project.data))) {
      return publish(await withProposal(state, project.data, checkout, check.data))
    }
    const stateAfter = await writeFile(state, project.data, checkout, file, check.data)
    if (stateAfter) return stateAfter
    // In the next round, the file may be one that the user hasn't seen.
    seenFile = undefined
  }
  return end(`${PIPELINE_FILE_PATH} keeps changing on the remote. Retry in a moment.`)
}

function stateOf(
  { id }: Project,
  { display }: Checkout,
  { base, blob, fileUrl }: BaseFile,
  { status, path, file, plan, synced }: FileCheck,
  canWrite: boolean,
): PipelineFileState {
  return {
    ...blankState(id),
    path: path || PIPELINE_FILE_PATH,
    checkout: display,
    base,
    fileUrl,
    status,
    file: blob
      ? {
          blob,
          digest: file?.digest ?? null,
          issues: issuesOf(file?.issues),
          warnings: issuesOf(file?.warnings),
        }
      : null,
    plan: plan ?? null,
    synced: synced ?? null,
    canWrite,
    checkedAt: new Date().toISOString(),
  }
}

/**
 * Whether the project's pipeline has to be written into the file. A file that somebody has edited is only replaced on
 * the user's word.
 */
function isToBeWritten(
  { status, canWrite }: PipelineFileState,
  { blob }: BaseFile,
  seenFile?: SeenFile,
): boolean {
  if (!canWrite || status === 'in_sync') return false
  if (seenFile) return seenFile.blob === blob
  return status === 'missing' || status === 'project_changed'
}

/** Adds the pull request in which the project's pipeline waits to get into the file, if there is one. */
async function withProposal(
  state: PipelineFileState,
  project: Project,
  checkout: Checkout,
  { export: { content } }: FileCheck,
): Promise<PipelineFileState> {
  if (state.status === 'in_sync') return state
  const proposal = await findWaitingProposal(project, checkout, content)
  return proposal?.isOpen ? withProposalState(state, proposal) : state
}

const withProposalState = (state: PipelineFileState, { isOpen, number, url }: Proposal): PipelineFileState =>
  isOpen
    ? { ...state, waitsAt: url }
    : {
        ...state,
        error: `${state.base} changes by pull requests alone, and #${number}, which brings this project’s pipeline, was closed. Reopen it on GitHub and merge it.`,
      }

/**
 * Writes the project's pipeline into the file. Null: one of them has changed meanwhile, and they have to be compared
 * again.
 */
async function writeFile(
  state: PipelineFileState,
  project: Project,
  checkout: Checkout,
  file: BaseFile,
  { export: { content, digest } }: FileCheck,
): Promise<PipelineFileState | null> {
  publish({ ...state, busy: `Writing ${PIPELINE_FILE_PATH} on ${file.base}…` })
  const outcome = await writeBaseFile(project, checkout, { content, digest, expected: file.blob })
  // The pipeline service isn't told yet. Otherwise the old file, which stays until the merge, would look to everybody
  // like an edit.
  if (outcome.status === 'proposed') return publish(withProposalState(state, outcome.proposal))
  if (outcome.status !== 'written') return null
  const noted = await pipelineFileWritten(project.id, digest, outcome.commit)
  if (!noted.ok) return null
  return publish({
    ...state,
    status: 'in_sync',
    file: { blob: outcome.blob, digest, issues: [], warnings: [] },
    plan: null,
    synced: noted.data.pipelineFile ?? state.synced,
  })
}
