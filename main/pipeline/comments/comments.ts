// Comments on artifacts, and the runs that take them up as requests for a change.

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

/** How long, and how often, the run is looked for that a change request has started. */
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

const changed = (artifactId: string) => push(CommentsChannels.event, artifactId)

/** The oldest first. */
async function list(artifactId: string): Promise<Result<Comment[]>> {
  if (!isId(artifactId)) return refused('Unknown artifact.')
  const route = path`/artifacts/${artifactId}/comments`
  const read = await readPages<Comment>(
    route,
    { limit: PAGES.size },
    { maxPages: PAGES.most, each: complete },
  )
  return read.ok ? ok(read.data.sort(byTime)) : read
}

/** By project and stage: the ids of those that the user was last told of before an approval. */
const told = new Map<string, string[]>()

/** Whoever approves the stage is told of them before. */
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
  told.set(
    `${projectId}:${stageNumber}`,
    open.map(({ id }) => id),
  )
  return ok(open)
}

/** Refuses an approval for what others have written while its question was open, and tells it by that. */
export async function mustKnowComments(projectId: string, stageNumber: number): Promise<Result<null>> {
  const before = told.get(`${projectId}:${stageNumber}`) ?? []
  const open = await openComments(projectId, stageNumber)
  const news = open.ok ? open.data.filter(({ id }) => !before.includes(id)) : []
  if (!news.length) return ok(null)
  const said = news.map(({ author, fileName, text }) => `${author} on ${fileName}: “${text}”`).join('; ')
  return fail('conflict', `There are new comments. ${said}. Approve again if that is settled.`)
}

const byTime = (one: Comment, other: Comment) =>
  Date.parse(one.createdAt) - Date.parse(other.createdAt) || (one.id < other.id ? -1 : 1)

/** An older service leaves out what isn't there. */
const complete = (comment: Comment): Comment => ({
  ...comment,
  anchor: comment.anchor ?? null,
  authorId: comment.authorId ?? null,
  parentId: comment.parentId ?? null,
  version: comment.version ?? null,
  runId: comment.runId ?? null,
})

async function create(artifactId: string, input: NewComment): Promise<Result<Comment>> {
  if (!isId(artifactId)) return refused('Unknown artifact.')
  const comment = cleanComment(input)
  if (!comment.ok) return comment
  const created = await callOnce<Comment>('POST', path`/artifacts/${artifactId}/comments`, comment.data)
  if (!created.ok) return created
  changed(artifactId)
  return ok(complete(created.data))
}

async function resolve(id: string, resolved: boolean): Promise<Result<Comment>> {
  return isId(id) ? change(id, { resolved: resolved !== false }) : refused('Unknown comment.')
}

async function change(
  id: string,
  what: { resolved: boolean } | { sentAsChangeRequest: true } | { runId: string },
): Promise<Result<Comment>> {
  const comment = await call<Comment>('PATCH', path`/comments/${id}`, what)
  if (!comment.ok) return comment
  changed(comment.data.artifactId)
  return ok(complete(comment.data))
}

async function remove(id: string, artifactId: string): Promise<Result<null>> {
  if (!isId(id)) return refused('Unknown comment.')
  const removed = await orGone(call<null>('DELETE', path`/comments/${id}`))
  if (!removed.ok) return removed
  if (isId(artifactId)) changed(artifactId)
  return ok(null)
}

/** The comment has gone to the stage's agent. The run that takes it up is found later. */
async function markSent(id: string, sent: ChangeRequestLink): Promise<Result<Comment>> {
  if (!isId(id)) return refused('Unknown comment.')
  const link = cleanLink(sent)
  if (!link) return refused('Unknown stage for the change request.')
  const marked = await change(id, { sentAsChangeRequest: true })
  if (marked.ok) void inWorkspace(activeWorkspaceId(), () => linkRun(id, link))
  return marked
}

async function linkRun(id: string, { projectId, stageNumber, afterRun }: ChangeRequestLink): Promise<void> {
  for (const end = Date.now() + LINK_TIMEOUT_MS; Date.now() < end; ) {
    const runs = await listStageRuns(projectId, stageNumber)
    const run = runs.ok && runs.data.find(({ number }) => number > (afterRun ?? 0))
    if (run) {
      await change(id, { runId: run.id })
      return
    }
    await sleep(LINK_POLL_MS, undefined, { ref: false })
  }
}
