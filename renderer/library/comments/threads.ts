/** Groups comments into threads, and turns a thread into the feedback that an agent gets. */
import type { Comment } from '../../../main/pipeline/records'

export interface Thread {
  root: Comment
  /** The oldest first. */
  replies: Comment[]
}

/** Expects the oldest comments first, and answers the oldest threads first. */
export function threadsOf(comments: readonly Comment[]): Thread[] {
  const byId = new Map(comments.map(comment => [comment.id, comment]))
  const threads = new Map<Comment, Thread>()
  for (const comment of comments) {
    const root = rootOf(comment, byId)
    const thread = threads.get(root) ?? { root, replies: [] }
    threads.set(root, thread)
    if (comment !== root) thread.replies.push(comment)
  }
  return [...threads.values()]
}

/** The comment that begins the thread. A reply to a comment that isn't there any more begins one itself. */
function rootOf(comment: Comment, byId: ReadonlyMap<string, Comment>): Comment {
  // Replies that answer each other in a circle would never end.
  const visited = new Set([comment])
  let root = comment
  for (;;) {
    const parent = root.parentId ? byId.get(root.parentId) : undefined
    if (!parent || visited.has(parent)) return root
    visited.add(parent)
    root = parent
  }
}

/** The feedback for the stage that made the document: which place it is about, and what people have said there. */
export function changeRequestText(
  { root, replies }: Thread,
  fileName: string,
  sectionTitle: string | null,
): string {
  const { version, anchor, author, text } = root
  const section = sectionTitle ? `“${sectionTitle}”` : anchor?.section
  const place = [fileName, version && ` v${version}`, section && `, section ${section}`]
    .filter(Boolean)
    .join('')
  return [
    `Review comment on ${place} from ${author}:`,
    ...(anchor?.quote ? [`About: “${anchor.quote}”`] : []),
    text,
    ...replies.map(reply => `${reply.author} replied: ${reply.text}`),
  ].join('\n')
}
