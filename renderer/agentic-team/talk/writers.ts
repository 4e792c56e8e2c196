/** Who has written each message to an AI teammate. The whole workspace shares the conversation. */
import { useMemo } from 'react'
import type { TalkThreadMessage } from '../../../main/team/records'
import { useApi } from '../../ui/data'
import { useWorkspace } from '../../ui/session'

interface Writer {
  name: string
  isYou: boolean
}

export function useWriters(messages: readonly TalkThreadMessage[]) {
  const { me } = useWorkspace()
  const ownId = me?.membership?.id
  const isFromOthers = ({ author, authorId }: TalkThreadMessage) =>
    author === 'user' && authorId !== '' && ownId !== undefined && authorId !== ownId
  const hasOtherWriters = messages.some(isFromOthers)

  // The members' names are only needed when others have written, too.
  const team = useApi('team.overview', hasOtherWriters && (() => window.plovin!.team.overview()))
  const writers = useMemo(() => {
    const members = team.data?.members ?? []
    return {
      you: { name: me?.user.displayName || 'You', isYou: true },
      unknown: { name: team.loading ? 'A colleague' : 'A former member', isYou: false },
      byMemberId: new Map<string, Writer>(
        members.map(({ id, displayName }) => [id, { name: displayName, isYou: false }]),
      ),
    }
  }, [me, team.data, team.loading])
  const messagesById = useMemo(() => new Map(messages.map(message => [message.id, message])), [messages])

  function writerOf(message: TalkThreadMessage): Writer {
    if (!isFromOthers(message)) return writers.you
    return writers.byMemberId.get(message.authorId) ?? writers.unknown
  }

  return {
    hasOtherWriters,
    writerOf,
    /** The name of the member whom the teammate answers. Null if that is the user, or if it isn't known. */
    askerOf({ answers }: TalkThreadMessage): string | null {
      const question = messagesById.get(answers ?? '')
      return question && isFromOthers(question) ? writerOf(question).name : null
    },
  }
}
