/** Comments as conversations, and such a conversation as the feedback that an agent gets. */
import type { Comment } from '../../../main/pipeline/records'

export interface Thread {
  root: Comment
  /** The oldest first. */
  replies: Comment[]
}

/** The oldest comments come first. */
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

/** A reply to something that isn't there begins a thread of its own. */
function rootOf(comment: Comment, byId: ReadonlyMap<string, Comment>): Comment {
  const passed = new Set([comment])
  let root = comment
  for (;;) {
    const parent = root.parentId ? byId.get(root.parentId) : undefined
    if (!parent || passed.has(parent)) return root
    passed.add(parent)
    root = parent
  }
}

/** What the stage that made the document is asked, in the words of those who commented. */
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
