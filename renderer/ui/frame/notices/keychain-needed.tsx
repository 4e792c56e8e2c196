/** Over fields whose content has to last: nobody types it first and reads then that it can’t be kept. */
import { KeyRound } from 'lucide-react'
import { NO_KEYCHAIN, useKeychain } from '../../data'
import { InlineAlert } from '../../kit'

export const KeychainNeeded = () =>
  useKeychain() ? null : (
    <InlineAlert tone="warning" icon={KeyRound}>
      {NO_KEYCHAIN}
    </InlineAlert>
  )
