/** Opens the workspace that a signed-in user was invited to, and says how it went. */
import { LogOut, RefreshCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { InviteLink } from '../../../main/session/links/parse'
import { useInviteLink, useLater } from '../data'
import { Button, Toast } from '../kit'
import { useAuth, useWorkspace } from '../session'
import { type InviteNotice, inviteNotice, inviteOutcome, isInvited } from './invite-outcome'

const SUCCESS_MS = 8000

type Shown = InviteNotice & { link: InviteLink }
type Workspaces = Pick<ReturnType<typeof useWorkspace>, 'refresh' | 'switchWorkspace'>

/** Follows one link at a time; of those that come meanwhile, only the newest. */
function followLinks(workspaces: Workspaces, show: (notice: Shown | null) => void) {
  let following = false
  let next: InviteLink | null = null
  return async (asked: InviteLink) => {
    next = asked
    if (following) return
    following = true
    while (next) {
      const link: InviteLink = next
      next = null
      show(null)
      const notice = await follow(link, workspaces)
      show(notice && { ...notice, link })
    }
    following = false
  }
}

async function follow(
  link: InviteLink,
  { refresh, switchWorkspace }: Workspaces,
): Promise<InviteNotice | null> {
  const access = await refresh()
  if (!access.ok) {
    const { code, message } = access.error
    if (code === 'unauthorized') return null
    return { tone: 'danger', text: `Couldn’t check the invite: ${message}`, retry: true }
  }
  const outcome = inviteOutcome(link, access.data)
  const switched = outcome.kind === 'switch' ? await switchWorkspace(outcome.workspace.id) : undefined
  return inviteNotice(outcome, switched)
}

export function InviteLinkNotice() {
  const { user, logout } = useAuth()
  const workspaces = useWorkspace()
  const { status } = workspaces
  const { invite, clear } = useInviteLink()
  const [result, setResult] = useState<Shown | null>(null)
  const [claim] = useState(() => followLinks(workspaces, setResult))

  const email = user?.email ?? ''
  const invited = invite !== null && isInvited(invite, email)
  useEffect(() => {
    if (!invite || !invited || status === 'loading') return
    clear()
    void claim(invite)
  }, [invite, invited, status, clear, claim])

  useLater(result?.tone === 'success', SUCCESS_MS, () => setResult(null))

  if (invite && !invited) {
    return (
      <Toast
        tone="info"
        onClose={clear}
        action={
          <Button size="sm" icon={LogOut} onClick={logout}>
            Sign out
          </Button>
        }
      >
        This invite is for {invite.email}. You’re signed in as {email}.
      </Toast>
    )
  }
  if (!result) return null
  return (
    <Toast
      tone={result.tone}
      onClose={() => setResult(null)}
      action={
        result.retry && (
          <Button size="sm" icon={RefreshCw} onClick={() => claim(result.link)}>
            Try again
          </Button>
        )
      }
    >
      {result.text}
    </Toast>
  )
}
