/** The tag beside each message between user and agent, as "requested changes". Only those that need the user have a color. */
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

/** For questions and blocks that have been dealt with since: nobody is asked for anything any more. */
const SETTLED: Partial<Record<ReplyKind, Tag>> = {
  question: { tag: 'asked', tone: 'text' },
  blocked: { tag: 'was blocked', tone: 'text' },
}

/** `isCurrent`: the task hasn’t moved on since this reply, so what it asks for is still needed. */
export function agentTag({ kind, commit }: Pick<TaskReply, 'kind' | 'commit'>, isCurrent = true): Tag {
  const kindTag = (!isCurrent && SETTLED[kind]) || REPLY_TAG[kind]
  if (kind !== 'changed' || !commit) return kindTag
  const { sha, files, additions, deletions } = commit
  return {
    ...kindTag,
    tag: `changed · ${shortSha(sha)} · ${counted(files, 'file')} · +${additions} −${deletions}`,
  }
}
