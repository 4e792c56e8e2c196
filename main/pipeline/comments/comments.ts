// Answers the screens about comments on artifacts. A comment can also be sent to the stage's agent as a request for a
// change.

import { setTimeout as sleep } from 'node:timers/promises'
import { CommentsChannels } from '../../core/bridge/comments'
import { handle, push } from '../../core/bridge/handlers'
import { isId } from '../../core/ids'
import { fail, ok, type Result } from '../../core/result'
import {
  activeWorkspaceId,
  call,
  callOnce,
  getArtifacts,
  inWorkspace,
  listStageRuns,
  orGone,
  path,
  readPages,
} from '../../session'
import type { Comment, OpenComment } from '../records'
import { type ChangeRequestLink, cleanComment, cleanLink, type NewComment, refused } from './input'

const PAGES = { size: '100', most: 20 }

/** How long, and how often, to look for the run that takes up a change request. */
const LINK_TIMEOUT_MS = 60_000
const LINK_POLL_MS = 1000

export function registerCommentsHandlers(): void {
  handle(CommentsChannels.list, (_, artifactId) => list(artifactId))
  handle(CommentsChannels.open, (_, projectId, stageNumber) => openComments(projectId, stageNumber))
  handle(CommentsChannels.create, (_, artifactId, input) => create(artifactId, input))
  handle(CommentsChannels.resolve, (_, id, resolved) => resolve(id, resolved))
  handle(CommentsChannels.remove, (_, id, artifactId) => remove(id, artifactId))
  handle(CommentsChannels.markSent, (_, id, link) => markSent(id, link))
}

/** Tells the screens that the comments on an artifact have changed. */
const changed = (artifactId: string) => push(CommentsChannels.event, artifactId)

/** The comments on an artifact, oldest first. */
async function list(artifactId: string): Promise<Result<Comment[]>> {
  if (!isId(artifactId)) return refused('Unknown artifact.')
  const route = path`/artifacts/${artifactId}/comments`
  const read = await readPages<Comment>(route, { limit: PAGES.size }, { maxPages: PAGES.most })
  return read.ok ? ok(read.data.sort(byTime)) : read
}

/** The ids of the open comments that the user was last shown before an approval, by "project:stage". */
const toldCommentIds = new Map<string, string[]>()

/**
 * The open comments on a stage's documents, without replies, and without those that were sent to the stage's agent. Whoever is about to
 * approve the stage is shown them.
 */
export async function openComments(projectId: string, stageNumber: number): Promise<Result<OpenComment[]>> {
  if (!isId(projectId)) return refused('Unknown project.')
  const artifacts = await getArtifacts(projectId)
  if (!artifacts.ok) return artifacts
  const open: OpenComment[] = []
  for (const { id: artifactId, fileName, approval, ...artifact } of artifacts.data) {
    if (artifact.stageNumber !== stageNumber || approval === 'superseded') continue
    const comments = await list(artifactId)
    if (!comments.ok) return comments
    for (const { id, author, text, parentId, resolved, sentAsChangeRequest } of comments.data) {
      if (!parentId && !resolved && !sentAsChangeRequest) open.push({ id, author, text, fileName })
    }
  }
  toldCommentIds.set(
    `${projectId}:${stageNumber}`,
    open.map(({ id }) => id),
  )
  return ok(open)
}

/** Refuses an approval when there are comments that the user hasn't been shown yet. The refusal names them. */
export async function mustKnowComments(projectId: string, stageNumber: number): Promise<Result<null>> {
  const shownIds = toldCommentIds.get(`${projectId}:${stageNumber}`) ?? []
  const open = await openComments(projectId, stageNumber)
  const newComments = open.ok ? open.data.filter(({ id }) => !shownIds.includes(id)) : []
  if (!newComments.length) return ok(null)
  const list = newComments.map(({ author, fileName, text }) => `${author} on ${fileName}: “${text}”`)
  return fail('conflict', `There are new comments. ${list.join('; ')}. Approve again if that is settled.`)
}

const byTime = (one: Comment, other: Comment) =>
  Date.parse(one.createdAt) - Date.parse(other.createdAt) || (one.id < other.id ? -1 : 1)

async function create(artifactId: string, input: NewComment): Promise<Result<Comment>> {
  if (!isId(artifactId)) return refused('Unknown artifact.')
  const comment = cleanComment(input)
  if (!comment.ok) return comment
  const created = await callOnce<Comment>('POST', path`/artifacts/${artifactId}/comments`, comment.data)
  if (!created.ok) return created
  changed(artifactId)
  return created
}

async function resolve(id: string, resolved: boolean): Promise<Result<Comment>> {
  return isId(id) ? changeComment(id, { resolved: resolved !== false }) : refused('Unknown comment.')
}

async function changeComment(
  id: string,
  fields: { resolved: boolean } | { sentAsChangeRequest: true } | { runId: string },
): Promise<Result<Comment>> {
  const comment = await call<Comment>('PATCH', path`/comments/${id}`, fields)
  if (!comment.ok) return comment
  changed(comment.data.artifactId)
  return comment
}

async function remove(id: string, artifactId: string): Promise<Result<null>> {
  if (!isId(id)) return refused('Unknown comment.')
  const removed = await orGone(call<null>('DELETE', path`/comments/${id}`))
  if (!removed.ok) return removed
  if (isId(artifactId)) changed(artifactId)
  return ok(null)
}

/** Notes that the comment has gone to the stage's agent. The run that takes it up is added as soon as there is one. */
async function markSent(id: string, request: ChangeRequestLink): Promise<Result<Comment>> {
  if (!isId(id)) return refused('Unknown comment.')
  const link = cleanLink(request)
  if (!link) return refused('Unknown stage for the change request.')
  const marked = await changeComment(id, { sentAsChangeRequest: true })
  if (marked.ok) void inWorkspace(activeWorkspaceId(), () => linkRun(id, link))
  return marked
}

async function linkRun(id: string, { projectId, stageNumber, afterRun }: ChangeRequestLink): Promise<void> {
  const deadline = Date.now() + LINK_TIMEOUT_MS
  while (Date.now() < deadline) {
    const runs = await listStageRuns(projectId, stageNumber)
    const run = runs.ok && runs.data.find(({ number }) => number > (afterRun ?? 0))
    if (run) {
      await changeComment(id, { runId: run.id })
      return
    }
    await sleep(LINK_POLL_MS, undefined, { ref: false })
  }
}
