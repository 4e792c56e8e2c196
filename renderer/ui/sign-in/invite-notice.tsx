/** Opens the workspace that a signed-in user was invited to, and says how it went. */
import { LogOut, RefreshCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { InviteLink } from '../../../main/session/links/parse'
import { useInviteLink, useLater } from '../data'
import { Button, Toast } from '../kit'
import { useAuth, useWorkspace } from '../session'
import { type InviteNotice, inviteNotice, inviteOutcome, isInvited } from './invite-outcome'

/**
 * In milliseconds, so good news stays for 8 seconds.
 */
const SUCCESS_MS = 8000

/**
 * A notice together with the link it is about, so that "Try again" can follow that same link after
 * the invitation itself has been cleared.
 */
type Shown = InviteNotice & { link: InviteLink }
type Workspaces = Pick<ReturnType<typeof useWorkspace>, 'refresh' | 'switchWorkspace'>

/**
 * The function that it returns opens the workspace of an invitation, one at a time. Of the links that come meanwhile, only the
 * newest is followed.
 */
function createLinkFollower(workspaces: Workspaces, show: (notice: Shown | null) => void) {
  // Shared by all calls of the returned function: true while one of them is in the loop, which
  // then also takes care of the links that the others leave.
  let isFollowing = false
  let nextLink: InviteLink | null = null
  return async (newLink: InviteLink) => {
    // Stored before the check, so a call that returns early has still left its link for the
    // running loop.
    nextLink = newLink
    if (isFollowing) return
    isFollowing = true
    // If B and then C arrive while A is being opened, C overwrites B here: the loop goes on with
    // C, and B is never opened.
    while (nextLink) {
      const link: InviteLink = nextLink
      // Emptied before the first await. Done later, it would wipe out a link that came in the
      // meantime.
      nextLink = null
      show(null)
      const notice = await openInvitedWorkspace(link, workspaces)
      show(notice && { ...notice, link })
    }
    isFollowing = false
  }
}

/**
 * Asks for the current access first, since what was known may be older than the invitation.
 * Answers null when there is nothing to say here.
 */
async function openInvitedWorkspace(
  link: InviteLink,
  { refresh, switchWorkspace }: Workspaces,
): Promise<InviteNotice | null> {
  const access = await refresh()
  if (!access.ok) {
    const { code, message } = access.error
    // The session has ended: the sign-in screen takes over, and says why.
    if (code === 'unauthorized') return null
    return { tone: 'danger', text: `Couldn’t check the invite: ${message}`, retry: true }
  }
  const outcome = inviteOutcome(link, access.data)
  // Only a workspace that is listed, available and not yet open is switched to. In the other cases
  // `switched` stays undefined, and the outcome alone decides the words.
  const switched = outcome.kind === 'switch' ? await switchWorkspace(outcome.workspace.id) : undefined
  return inviteNotice(outcome, switched)
}

export function InviteLinkNotice() {
  const { user, logout } = useAuth()
  const workspaces = useWorkspace()
  const { status } = workspaces
  const { invite, clear } = useInviteLink()
  const [result, setResult] = useState<Shown | null>(null)
  // Made once through the state's initializer. A new follower at each render would have its own
  // `isFollowing`, and two links could be opened at the same time.
  const [followLink] = useState(() => createLinkFollower(workspaces, setResult))

  const email = user?.email ?? ''
  const isForThisUser = invite !== null && isInvited(invite, email)
  useEffect(() => {
    // Waits until the workspaces have loaded. `status` is a dependency, so the effect runs again
    // when that changes.
    if (!invite || !isForThisUser || status === 'loading') return
    clear()
    void followLink(invite)
  }, [invite, isForThisUser, status, clear, followLink])

  // Only a success goes away by itself. A failure or a piece of information stays until it is
  // closed or the next link is followed.
  useLater(result?.tone === 'success', SUCCESS_MS, () => setResult(null))

  // An invitation for somebody else isn't cleared by the effect above, so this stays until the
  // user closes it or signs out. It goes before any earlier result.
  if (invite && !isForThisUser) {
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
          <Button size="sm" icon={RefreshCw} onClick={() => followLink(result.link)}>
            Try again
          </Button>
        )
      }
    >
      {result.text}
    </Toast>
  )
}
