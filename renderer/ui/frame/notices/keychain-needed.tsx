/** Stands over fields whose content has to last, and says before anybody types it that it can’t be kept. */
import { KeyRound } from 'lucide-react'
import { useNotKeptNote } from '../../data'
import { InlineAlert } from '../../kit'

export function KeychainNeeded() {
  const notKept = useNotKeptNote()
  return (
    notKept && (
      <InlineAlert tone="warning" icon={KeyRound}>
        {notKept}
      </InlineAlert>
    )
  )
}
