/** What each message of a thread is, in a few words. Only those that need the user have a color. */
import type { MessageMode, ReplyKind, TaskReply } from '../../../../main/stages/build/phases/records'
import { counted } from '../../../ui/format'
import { shortSha } from '../../common/words'

export const USER_TAG: Record<MessageMode, string> = {
  change: 'requested changes',
  comment: 'commented',
  ask: 'asked',
  answer: 'answered',
}

interface Tag {
  tag: string
  tone: 'text' | 'warn' | 'error'
}

const REPLY_TAG: Record<ReplyKind, Tag> = {
  changed: { tag: 'changed', tone: 'text' },
  noted: { tag: 'noted · no code changes', tone: 'text' },
  answer: { tag: 'answered · no code changes', tone: 'text' },
  question: { tag: 'asks · waiting for you', tone: 'warn' },
  blocked: { tag: 'blocked · needs you', tone: 'warn' },
  failed: { tag: 'didn’t finish', tone: 'error' },
  stopped: { tag: 'stopped', tone: 'error' },
}

/** What once needed the user. */
const SETTLED: Partial<Record<ReplyKind, Tag>> = {
  question: { tag: 'asked', tone: 'text' },
  blocked: { tag: 'was blocked', tone: 'text' },
}

/** `waits`: the task still stands where this reply has left it. */
export function agentTag({ kind, commit }: Pick<TaskReply, 'kind' | 'commit'>, waits = true): Tag {
  const known = (!waits && SETTLED[kind]) || REPLY_TAG[kind]
  if (kind !== 'changed' || !commit) return known
  const { sha, files, additions, deletions } = commit
  return {
    ...known,
    tag: `changed · ${shortSha(sha)} · ${counted(files, 'file')} · +${additions} −${deletions}`,
  }
}
