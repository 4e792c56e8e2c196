// One comparison of a project with the pipeline file in its repository. The file follows the project by itself; what
// somebody has written into the file waits for the user.

import { PIPELINE_FILE_PATH } from '../../../common/pipelines'
import { type Checkout, findCheckout, isReadOnly } from '../../git'
import { activeWorkspaceId, checkPipelineFile, getProject, may, pipelineFileWritten } from '../../session'
import type { FileCheck, Project } from '../../session/records'
import { issuesOf } from '../templates/issues'
import { type BaseFile, readBaseFile, waitingFor, writeBaseFile } from './base-file'
import type { Proposal } from './proposal'
import type { PipelineFileState } from './records'
import { blankState, publish, publishChange } from './states'

/** How long a service that can't do this isn't asked again. */
const UNSUPPORTED_MS = 600_000
const MAX_ROUNDS = 3

/** Without one of these there is nothing to compare, and nothing wrong. */
const NOTHING_YET = ['no_remote', 'no_base']

/** The file that the user has seen, and wants to be replaced by the project's pipeline. */
export interface SeenFile {
  blob: string | null
}

const unsupportedSince = new Map<string | null, number>()

/** Every step is published, and the last one is the answer. */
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
  let seen = keep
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
    if (!isToBeWritten(state, file, seen) || (!seen && isReadOnly(project.data))) {
      return publish(await withProposal(state, project.data, checkout, check.data))
    }
    const written = await write(state, project.data, checkout, file, check.data)
    if (written) return written
    seen = undefined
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

function isToBeWritten(
  { status, canWrite }: PipelineFileState,
  { blob }: BaseFile,
  seen?: SeenFile,
): boolean {
  if (!canWrite || status === 'in_sync') return false
  return seen ? seen.blob === blob : status === 'missing' || status === 'project_changed'
}

/** What was decided about the file may be on its way there. */
async function withProposal(
  state: PipelineFileState,
  project: Project,
  checkout: Checkout,
  { export: { content } }: FileCheck,
): Promise<PipelineFileState> {
  if (state.status === 'in_sync') return state
  const proposal = await waitingFor(project, checkout, content)
  return proposal?.isOpen ? proposed(state, proposal) : state
}

const proposed = (state: PipelineFileState, { isOpen, number, url }: Proposal): PipelineFileState =>
  isOpen
    ? { ...state, waitsAt: url }
    : {
        ...state,
        error: `${state.base} changes by pull requests alone, and #${number}, which brings this project’s pipeline, was closed. Reopen it on GitHub and merge it.`,
      }

/** Null: the file or the project has changed meanwhile, and they have to be compared again. */
async function write(
  state: PipelineFileState,
  project: Project,
  checkout: Checkout,
  file: BaseFile,
  { export: { content, digest } }: FileCheck,
): Promise<PipelineFileState | null> {
  publish({ ...state, busy: `Writing ${PIPELINE_FILE_PATH} on ${file.base}…` })
  const written = await writeBaseFile(project, checkout, { content, digest, expected: file.blob })
  // The pipeline service isn't told: to everybody else the file that is still there would look like an edit.
  if (written.status === 'proposed') return publish(proposed(state, written.proposal))
  if (written.status !== 'written') return null
  const noted = await pipelineFileWritten(project.id, digest, written.commit)
  if (!noted.ok) return null
  return publish({
    ...state,
    status: 'in_sync',
    file: { blob: written.blob, digest, issues: [], warnings: [] },
    plan: null,
    synced: noted.data.pipelineFile ?? state.synced,
  })
}
