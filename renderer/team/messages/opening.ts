/** The ways in which a conversation is opened: by its address, from another screen, or without being in the list. */
import { useEffect, useEffectEvent } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type { Result } from '../../../main/core/result'
import type { ConversationTarget, TeamConversation } from '../../../main/team/records'
import { ask, type Loaded, useApi } from '../../ui/data'
import { conversationPath } from '../../ui/format'
import { upsert } from './conversations'

export const NOT_OPENED = 'Couldn’t open the conversation.'

/** Tells the main process which conversation is on the screen: it gives no notices of messages there. */
export function useViewing(id: string | null) {
  useEffect(() => {
    const tellViewed = (viewedId: string | null) => void window.plovin?.team.viewing(viewedId).catch(() => {})
    tellViewed(id)
    return () => tellViewed(null)
  }, [id])
}

const isWith = ({ memberId, project }: TeamConversation, target: ConversationTarget): boolean =>
  'memberId' in target ? memberId === target.memberId : project?.id === target.projectId

function targetOf(memberId: string | null, projectId: string | null): ConversationTarget | null {
  if (memberId) return { memberId }
  return projectId ? { projectId } : null
}

/**
 * Opens the conversation with the member or project that the address names: other screens link here in this way. Answers
 * whether it is still being opened.
 */
export function useOpenFromAddress(
  list: Loaded<TeamConversation[]>,
  onFailure: (message: string) => void,
): boolean {
  const [address, setAddress] = useSearchParams()
  const navigate = useNavigate()
  const memberId = address.get('member')
  const projectId = address.get('project')

  const open = useEffectEvent(async (target: ConversationTarget, isCurrent: () => boolean) => {
    const opened = await ask(() => window.plovin!.team.open(target), NOT_OPENED)
    if (isCurrent()) showOpened(opened, target)
  })
  const showOpened = useEffectEvent((opened: Result<TeamConversation>, target: ConversationTarget) => {
    // Without a connection, a conversation that is in the list can be shown all the same.
    const listed = list.data?.find(conversation => isWith(conversation, target))
    if (opened.ok) {
      list.set(last => upsert(last, opened.data))
      void navigate(conversationPath(opened.data.id), { replace: true })
    } else if (listed) {
      void navigate(conversationPath(listed.id), { replace: true })
    } else {
      onFailure(opened.error.message)
      setAddress({}, { replace: true })
    }
  })

  useEffect(() => {
    const target = targetOf(memberId, projectId)
    if (!target) return
    let isCurrent = true
    void open(target, () => isCurrent)
    return () => {
      isCurrent = false
    }
  }, [memberId, projectId])
  return Boolean(memberId || projectId)
}

/** The services answer with these for a conversation that doesn't exist, or that isn't the user's. */
const UNAVAILABLE = ['not_found', 'forbidden', 'validation_failed']

/**
 * Loads a conversation that isn't in the list, such as one that was just begun elsewhere. If there is none, `data` and
 * `error` are both null: an error means that nobody knows.
 */
export function useUnlisted(id: string | null) {
  const loaded = useApi('team.conversation', id && (() => window.plovin!.team.conversation(id)), [id], {
    failure: NOT_OPENED,
  })
  const isUnavailable = UNAVAILABLE.includes(loaded.errorCode ?? '')
  return { ...loaded, error: isUnavailable ? null : loaded.error }
}
