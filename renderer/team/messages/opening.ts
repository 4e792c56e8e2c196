/** How a conversation comes to be on the screen: by its address, from another screen, or unknown to the list. */
import { useEffect, useEffectEvent, useState } from 'react'
import { useNavigate, useSearchParams } from 'react-router'
import type { ConversationTarget, TeamConversation } from '../../../main/team/records'
import { ask, useOnReconnect } from '../../ui/data'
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
  list: TeamConversation[] | null,
  set: (list: TeamConversation[]) => void,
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
    const known = list?.find(each => isWith(each, target))
    if (opened.ok) {
      set(upsert(list, opened.data))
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

interface Missing {
  id: string | null
  conversation: TeamConversation | null
  /** Why nobody can tell whether it is there. */
  error: string | null
  loading: boolean
}

/** A conversation that the list doesn't know, such as one that was just begun elsewhere. */
export function useMissing(id: string | null) {
  const [found, setFound] = useState<Missing>({ id: null, conversation: null, error: null, loading: false })
  const [round, setRound] = useState(0)
  const reload = () => setRound(last => last + 1)
  useOnReconnect(reload)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each round asks anew
  useEffect(() => {
    if (!id) return
    let current = true
    setFound(last => ({
      id,
      conversation: last.id === id ? last.conversation : null,
      error: null,
      loading: true,
    }))
    void ask(() => window.plovin!.team.conversation(id), NOT_OPENED).then(answer => {
      if (!current) return
      const conversation = answer.ok ? answer.data : null
      const refused = answer.ok || ['not_found', 'forbidden', 'validation_failed'].includes(answer.error.code)
      setFound({ id, conversation, error: refused ? null : answer.error.message, loading: false })
    })
    return () => {
      current = false
    }
  }, [id, round])
  const known = found.id === id ? found : { conversation: null, error: null, loading: id !== null }
  return { ...known, reload }
}
