/** Warns before the user invites people into a workspace on this computer, which no other computer can reach. */
import { Laptop } from 'lucide-react'
import { OS } from '../../ui/format'
import { Button, InlineAlert } from '../../ui/kit'
import { useWorkspace } from '../../ui/session'

export function AloneNotice() {
  if (!useWorkspace().me?.onOwnComputer) return null
  return (
    <InlineAlert
      tone="info"
      icon={Laptop}
      actions={
        <Button variant="link" onClick={() => window.plovin!.openDocs().catch(() => {})}>
          How to get one
        </Button>
      }
    >
      This workspace lives on {OS.thisDevice} alone, and only people who sign in here can open it. A team
      needs a shared server.
    </InlineAlert>
  )
}
