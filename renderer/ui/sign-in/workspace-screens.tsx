/**
 * What a signed-in user sees who can't enter a workspace: there is none yet, they aren't invited to any, or that couldn't be
 * checked.
 */
import { ArrowRight, Check, Mail, MailX, RefreshCw, ShieldCheck, User, X } from 'lucide-react'
import { type FormEvent, type ReactNode, useState } from 'react'
import { useNow } from '../data'
import { OS, relativeTime } from '../format'
import { Button, Field, Icon, InlineAlert, Input, Pill } from '../kit'
import { useAuth, useWorkspace } from '../session'
import { focusFirst, useFocusKept } from './focus'
import form from './form.module.css'
import { Heading } from './heading'
import { useLinks } from './links'
import styles from './workspace.module.css'
import { WorkspaceLayout } from './workspace-layout'

/**
 * The text of each step is its React key, so no two may be the same. The numbers come from the
 * position: the first entry gets 1.
 */
const NEXT_STEPS = [
  "Workspace is created and you're added as admin.",
  'Invite teammates by email and pick their role.',
  'Connect your tools and import the first repository.',
]

/**
 * Offers the form first and then explains the other case, a team that already has a workspace.
 * `me.onOwnComputer` picks the explanation: connecting to the team's server, or being invited by
 * email. While `me` is missing, the one about invitations is shown.
 */
export function WorkspaceSetupScreen() {
  const { me } = useWorkspace()
  return (
    <WorkspaceLayout>
      <Heading title="Create your workspace">
        You're signed in, but there's no workspace yet. Create it to get started — as the first member, you'll
        be its admin.
      </Heading>
      <CreateForm />
      <h2 className={styles.overline}>What happens next</h2>
      <ol className={styles.steps}>
        {NEXT_STEPS.map((step, index) => (
          <li key={step}>
            <span className={styles.stepNumber}>{index + 1}</span>
            {step}
          </li>
        ))}
      </ol>
      <p className={form.divider}>already have a team?</p>
      {me?.onOwnComputer ? (
        <InlineAlert tone="warning" icon={Mail} title="Its workspace is on your team’s server">
          This application isn’t connected to one, and keeps what you create on {OS.thisDevice}. Your invite
          says how to connect it.
        </InlineAlert>
      ) : (
        <InlineAlert tone="warning" icon={Mail} title="Invitations are by email only">
          If your team already has a workspace, an admin must invite the address you signed in with. Check the
          email above or switch to the invited account.
        </InlineAlert>
      )}
    </WorkspaceLayout>
  )
}

function CreateForm() {
  const { me, createWorkspace } = useWorkspace()
  // Starts with the organization's name if access already tells one. This is read on the first
  // render only, so a name that arrives later doesn't overwrite what the user typed.
  const [name, setName] = useState(me?.access.organization?.name ?? '')
  const [creating, setCreating] = useState(false)
  const [error, setError] = useState<string | null>(null)
  useFocusKept(creating)

  // One attempt at a time: the old error goes, the form is locked, and the answer decides whether
  // it opens again.
  async function create(event: FormEvent) {
    event.preventDefault()
    // The button is disabled for a blank name as well, but the check here holds for each way of
    // submitting. Trimming serves the check alone; `createWorkspace` gets the name as typed.
    if (!name.trim() || creating) return
    setError(null)
    setCreating(true)
    const created = await createWorkspace(name)
    // `creating` stays true after a success, so the form remains locked and can't create a second
    // workspace while this screen is still there.
    if (created.ok) return
    // Only a failure unlocks the form. The name is kept, so the user can correct it or simply
    // submit again.
    setCreating(false)
    setError(created.error.message)
  }

  return (
    <form className={form.form} noValidate onSubmit={create}>
      {error && (
        <InlineAlert tone="danger" title="We couldn’t create the workspace">
          {error}
        </InlineAlert>
      )}
      <Field label="Workspace name" hint="You can rename it later">
        <Input
          ref={focusFirst}
          autoComplete="organization"
          placeholder="Your company"
          value={name}
          disabled={creating}
          onChange={event => setName(event.target.value)}
        />
      </Field>
      <div>
        <p className={styles.label}>Your role</p>
        <p className={styles.yourRole}>
          <Pill tone="accent" icon={ShieldCheck}>
            Admin
          </Pill>
          Assigned automatically to the first member.
        </p>
      </div>
      <Button
        type="submit"
        variant="primary"
        iconRight={creating ? undefined : ArrowRight}
        loading={creating}
        disabled={!name.trim()}
      >
        {creating ? 'Creating workspace…' : 'Create workspace'}
      </Button>
    </form>
  )
}

/**
 * `met` chooses both the colour and the icon, so the state doesn't rest on colour alone. The
 * callers pass fixed values; nothing is checked here.
 */
function Requirement({ met, children }: { met: boolean; children: ReactNode }) {
  return (
    <li data-tone={met ? 'success' : 'danger'} className={styles.requirement}>
      <Icon icon={met ? Check : X} />
      {children}
    </li>
  )
}

/**
 * `removedFrom` changes only the heading and its text: someone removed and someone never invited
 * get the same status card and the same two ways on, checking again or signing in with another
 * address.
 */
export function WorkspaceNotInvitedScreen() {
  const { user, logout } = useAuth()
  const { checking, checkedAt, refresh, removedFrom } = useWorkspace()
  // Renders again every 30 seconds, so that “Last checked” keeps ageing while nothing else on the
  // screen changes. During a check, “Checking…” stands in its place.
  const now = useNow({ everyMs: 30_000 })
  // The links may not be there yet, hence the optional access. Until then the address in the mail
  // link is left empty and only the subject is filled in.
  const support = useLinks()?.supportEmail
  return (
    <WorkspaceLayout>
      {removedFrom ? (
        <Heading title={`You're no longer in ${removedFrom}`}>
          An admin has removed you from this workspace. Agents that were working for it on this computer have
          stopped. To come back, ask an admin for a new invitation.
        </Heading>
      ) : (
        <Heading title="You're not in this workspace yet">
          A workspace already exists for your team, but the address you signed in with hasn't been invited.
          Only an admin can add members, and invitations are sent by email.
        </Heading>
      )}
      <div className={form.form}>
        <div className={styles.status}>
          <span data-tone="warning" className={styles.statusIcon}>
            <Icon icon={MailX} size={16} />
          </span>
          <div className={styles.statusText}>
            <p className={styles.statusTitle}>No invitation for {user?.email || 'this address'}</p>
            <p role="status" className={styles.statusNote}>
              {checking ? 'Checking…' : `Last checked ${relativeTime(checkedAt, now)}`}
            </p>
          </div>
          <ul className={styles.requirements}>
            <Requirement met>Signed in with your work account</Requirement>
            <Requirement met={false}>Email matches an invitation sent by an admin</Requirement>
          </ul>
        </div>
        <div className={form.stacked}>
          <Button variant="primary" icon={RefreshCw} loading={checking} onClick={refresh}>
            {checking ? 'Checking for invitation…' : 'Check for invitation again'}
          </Button>
          <Button icon={User} disabled={checking} onClick={logout}>
            Sign in with the invited address
          </Button>
        </div>
        <p className={styles.remark}>
          Don't know who the admin is?{' '}
          <a
            href={`mailto:${support ?? ''}?subject=Workspace%20invitation`}
            target="_blank"
            rel="noreferrer"
            className={styles.link}
          >
            Contact support
          </a>
        </p>
      </div>
    </WorkspaceLayout>
  )
}

/**
 * For a check that failed, which says nothing about whether the user has a workspace. It therefore
 * offers another try instead of creating one or asking for an invitation.
 */
export function WorkspaceUnavailableScreen() {
  const { logout } = useAuth()
  // `refresh` drives the whole screen through the shared workspace state: `checking` turns the
  // first button into a progress display and blocks signing out meanwhile, and `error`, if there
  // is one, gives the reason under the heading.
  const { error, checking, refresh } = useWorkspace()
  return (
    <WorkspaceLayout>
      <Heading title="We couldn't load your workspace">
        You're signed in, but checking your workspace access failed. Try again in a moment.
      </Heading>
      <div className={form.form}>
        {error && <InlineAlert tone="danger">{error.message}</InlineAlert>}
        <div className={form.buttons}>
          <Button variant="primary" icon={RefreshCw} loading={checking} onClick={refresh}>
            {checking ? 'Trying again…' : 'Try again'}
          </Button>
          <Button disabled={checking} onClick={logout}>
            Sign out
          </Button>
        </div>
      </div>
    </WorkspaceLayout>
  )
}
