/** Over fields whose content has to last: nobody types it first and reads then that it can’t be kept. */
import { KeyRound } from 'lucide-react'
import { useNotKept } from '../../data'
import { InlineAlert } from '../../kit'

export function KeychainNeeded() {
  const notKept = useNotKept()
  return (
    notKept && (
      <InlineAlert tone="warning" icon={KeyRound}>
        {notKept}
      </InlineAlert>
    )
  )
}
