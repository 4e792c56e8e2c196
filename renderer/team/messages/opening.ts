/** How a conversation comes to be on the screen: by its address, from another screen, or unknown to the list. */
import { useEffect, useEffectEvent } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type { ConversationTarget, TeamConversation } from '../../../main/team/records'
import { ask, type Loaded, useApi } from '../../ui/data'
import { conversationPath } from '../../ui/format'
import { upsert } from './conversations'

export const NOT_OPENED = 'Couldn’t open the conversation.'

/** While its messages are on the screen, none of them is worth a notice. */
export function useViewing(id: string | null) {
  useEffect(() => {
    const tell = (viewed: string | null) => void window.plovin?.team.viewing(viewed).catch(() => {})
    tell(id)
    return () => tell(null)
  }, [id])
}

const isWith = ({ memberId, project }: TeamConversation, target: ConversationTarget): boolean =>
  'memberId' in target ? memberId === target.memberId : project?.id === target.projectId

/** Other screens lead here with a member or a project. Whether that conversation is still being opened. */
export function useOpenFromAddress(
  list: Loaded<TeamConversation[]>,
  refuse: (text: string) => void,
): boolean {
  const [address, setAddress] = useSearchParams()
  const navigate = useNavigate()
  const memberId = address.get('member')
  const projectId = address.get('project')
  const open = useEffectEvent(async (target: ConversationTarget, isCurrent: () => boolean) => {
    const opened = await ask(() => window.plovin!.team.open(target), NOT_OPENED)
    if (isCurrent()) finish(opened, target)
  })
  type Opened = Awaited<ReturnType<typeof ask<TeamConversation>>>
  const finish = useEffectEvent((opened: Opened, target: ConversationTarget) => {
    // Without a connection, too, whoever was chosen is shown, and not whoever comes first.
    const known = list.data?.find(each => isWith(each, target))
    if (opened.ok) {
      list.set(last => upsert(last, opened.data))
      void navigate(conversationPath(opened.data.id), { replace: true })
    } else if (known) {
      void navigate(conversationPath(known.id), { replace: true })
    } else {
      refuse(opened.error.message)
      setAddress({}, { replace: true })
    }
  })
  useEffect(() => {
    const target = memberId ? { memberId } : projectId ? { projectId } : null
    if (!target) return
    let current = true
    void open(target, () => current)
    return () => {
      current = false
    }
  }, [memberId, projectId])
  return Boolean(memberId || projectId)
}

const NOT_THERE = ['not_found', 'forbidden', 'validation_failed']

/** A conversation that the list doesn't know, such as one that was just begun elsewhere. */
export function useMissing(id: string | null) {
  const asked = useApi('team.conversation', id && (() => window.plovin!.team.conversation(id)), [id], {
    failure: NOT_OPENED,
  })
  // Else nobody can tell whether it is there.
  return { ...asked, error: NOT_THERE.includes(asked.errorCode ?? '') ? null : asked.error }
}
