/** The workspace's AI teammates: what each of them does, what waits for a person, and the board of all their work. */
import { Bot, Plus } from 'lucide-react'
import { useDeferredValue, useMemo, useState } from 'react'
import { useSearchParams } from 'react-router'
import type { WorkspaceMember } from '../../main/session/account-records'
import type { AgenticTeamOverview, Teammate } from '../../main/team/records'
import { FirstAnswer, Summary } from '../team/common'
import { useApi, useStable } from '../ui/data'
import { Page } from '../ui/frame/page'
import { Button, EmptyState, InlineAlert, PageHeader, SearchInput } from '../ui/kit'
import { useWorkspace } from '../ui/session'
import { useActions, useOpenWork } from './actions'
import styles from './agentic-team.module.css'
import { AssignWorkDialog } from './assign-work-dialog'
import { useBeginning } from './beginning'
import { OrchestrationBoard } from './board/orchestration-board'
import { NewTeammateDialog } from './new-teammate/new-teammate-dialog'
import { RemoveTeammateDialog } from './new-teammate/remove-teammate-dialog'
import { useAgenticTeamOverview } from './overview'
import { Roster, talkButtonId } from './roster/roster'
import { TalkDrawer } from './talk'
import { type Action, filterAssignments, filterTeammates, orchestratorOf } from './words'

/**
 * At most one dialog is open, because the screen keeps this single value and `Dialogs` shows the
 * one that `kind` names. Setting another value swaps the dialogs in one step, as when the teammate
 * dialog leads to the removal; null closes whichever is open.
 */
type OpenDialog =
  /** Null for a new teammate. */
  | { kind: 'teammate'; teammate: Teammate | null }
  | { kind: 'remove'; teammate: Teammate }
  /** Null: the user chooses the teammate in the dialog. */
  | { kind: 'work'; teammate: Teammate | null }

/**
 * The overview decides what the middle shows: `FirstAnswer` until there is data, then `EmptyState`
 * for a team of nobody, or else `Crew`. `Dialogs` stands outside that choice, so an open dialog
 * stays mounted when the first teammate turns the empty state into the crew.
 */
export function AgenticTeamScreen() {
  const team = useAgenticTeamOverview()
  const members = useApi('workspace.members', () => window.plovin!.workspace.members())
  const { me } = useWorkspace()
  const [query, setQuery] = useState('')
  const [dialog, setDialog] = useState<OpenDialog | null>(null)
  const [notice, setNotice] = useState<string | null>(null)
  // Gets null until the overview is loaded. An address that already names a teammate therefore
  // opens the drawer with the first data.
  const talk = useTalk(team.data)

  // `follow` reads the overview more often for a moment: after a change, teammates take a while to begin or to stop.
  const { data, follow } = team
  // Both rights are false while `me` is missing. Whoever approves documents but doesn't manage
  // members may assign work, yet can't add or change teammates.
  const canManage = me?.permissions.canManageMembers ?? false
  const canAssign = canManage || (me?.permissions.canApproveDocuments ?? false)
  const workspaceName = data?.workspace.name ?? me?.workspace?.name ?? 'your workspace'
  // False while nothing is loaded, too, since undefined isn't 0. That is why the button for
  // assigning checks the length itself.
  const isEmpty = data?.teammates.length === 0

  // The common end of the dialogs that succeed. A later message replaces this one, as there is one
  // notice, which otherwise stays until the user dismisses it.
  const finish = (message: string) => {
    setDialog(null)
    setNotice(message)
    follow()
  }
  // Null comes from the button in the header and from the board, which know no teammate.
  // `useActions` gets the same function for work that is meant for a certain one.
  const assignTo = (teammate: Teammate | null) => setDialog({ kind: 'work', teammate })
  const act = useActions({ onAssign: assignTo, setNotice, follow })
  const change = useStable((teammate: Teammate) => setDialog({ kind: 'teammate', teammate }))
  // Shared by the header's button and the one in the empty state, so their rights and tooltip
  // agree. The header sets `variant` after the spread to override it: with nobody in the team it
  // is secondary, which leaves one primary button. `as const` keeps 'primary' a literal type
  // rather than a string.
  const addTeammate = {
    variant: 'primary',
    icon: Plus,
    disabled: !canManage,
    title: canManage ? undefined : 'Only admins add AI teammates.',
    onClick: () => setDialog({ kind: 'teammate', teammate: null }),
  } as const

  return (
    <Page
      crumbs={[{ label: 'Agentic team' }]}
      actions={
        <>
          <Button
            disabled={!canAssign || !data?.teammates.length}
            title={whyNotAssign(isEmpty, canAssign)}
            onClick={() => assignTo(null)}
          >
            Assign work
          </Button>
          <Button {...addTeammate} variant={isEmpty ? 'secondary' : 'primary'}>
            New teammate
          </Button>
        </>
      }
      aside={talk.teammate && <TalkDrawer teammate={talk.teammate} onClose={talk.close} onTurn={follow} />}
    >
      <PageHeader
        title="Agentic team"
        subtitle={
          isEmpty
            ? `Waiting for the first teammate in ${workspaceName}.`
            : `Named agents that own stages in ${workspaceName} and wait on you at the gate.`
        }
        aside={
          <SearchInput label="Search teammates" value={query} onQuery={setQuery} className={styles.search} />
        }
      />
      {notice && (
        <InlineAlert tone="success" onDismiss={() => setNotice(null)}>
          {notice}
        </InlineAlert>
      )}
      {data ? (
        <>
          <Summary figures={figuresOf(data)} updatedAt={team.updatedAt} error={team.error} />
          {isEmpty ? (
            <EmptyState
              icon={Bot}
              title="No AI teammates yet"
              description="Add Atlas, Forge and the rest of the roster. They pick up stages and stop at the gate so you can decide."
              actions={<Button {...addTeammate}>Add teammate</Button>}
              className={styles.nobody}
            />
          ) : (
            <Crew
              data={data}
              query={query}
              canAssign={canAssign}
              onChange={canManage ? change : null}
              onTalk={talk.open}
              onAction={act}
              nameOf={id => members.data?.find(member => member.id === id)?.displayName ?? null}
              onAddTeammate={canManage ? addTeammate.onClick : null}
              onAssign={canAssign ? () => assignTo(null) : null}
            />
          )}
        </>
      ) : (
        <FirstAnswer loaded={team} name="Agentic team" className={styles.middle} />
      )}
      <Dialogs
        dialog={dialog}
        teammates={data?.teammates ?? null}
        members={members.data ?? []}
        onDialog={setDialog}
        onFinished={finish}
      />
    </Page>
  )
}

interface DialogsProps {
  dialog: OpenDialog | null
  /** Null until they are loaded. */
  teammates: Teammate[] | null
  /**
   * Empty until the members are loaded. Unlike `teammates`, this holds no dialog back.
   */
  members: WorkspaceMember[]
  /** Opens another dialog in place of this one. Null closes it. */
  onDialog: (dialog: OpenDialog | null) => void
  /** The dialog has done its work. The message says what that was. */
  onFinished: (message: string) => void
}

/**
 * The dialog for work waits for `teammates` because it picks its first teammate when it mounts:
 * with a list that comes later, its choice would stay empty. Each dialog is mounted only while it
 * is open, so its fields begin afresh the next time.
 */
function Dialogs({ dialog, teammates, members, onDialog, onFinished }: DialogsProps) {
  const close = () => onDialog(null)
  return (
    <>
      {dialog?.kind === 'work' && teammates && (
        <AssignWorkDialog
          teammates={teammates}
          preselected={dialog.teammate}
          onClose={close}
          onAssigned={title => onFinished(`Assigned “${title}”.`)}
        />
      )}
      {dialog?.kind === 'teammate' && (
        <NewTeammateDialog
          members={members}
          teammate={dialog.teammate}
          onClose={close}
          onSaved={name => onFinished(dialog.teammate ? `Saved ${name}.` : `${name} joined the roster.`)}
          onRemove={teammate => onDialog({ kind: 'remove', teammate })}
        />
      )}
      {dialog?.kind === 'remove' && (
        <RemoveTeammateDialog
          teammate={dialog.teammate}
          onClose={close}
          onRemoved={() => onFinished(`${dialog.teammate.name} left the roster.`)}
        />
      )}
    </>
  )
}

/**
 * An empty team comes first: a user who may not assign either still reads that a teammate is
 * needed.
 */
function whyNotAssign(isEmpty: boolean, canAssign: boolean): string | undefined {
  if (isEmpty) return 'Add a teammate first.'
  return canAssign ? undefined : 'Product builders and admins assign work.'
}

/**
 * Taken from the summary of the whole team, so the search doesn't change these figures. Both 0 and
 * 2 take the plural, only 1 the singular.
 */
const figuresOf = ({ summary }: AgenticTeamOverview) => [
  { value: summary.teammates, label: summary.teammates === 1 ? 'teammate' : 'teammates' },
  { value: summary.workingNow, label: 'working now' },
  { value: summary.waitingOnHuman, label: 'waiting on a human', needsPerson: true },
  { value: summary.idle, label: 'idle' },
]

interface CrewProps {
  data: AgenticTeamOverview
  query: string
  canAssign: boolean
  onTalk: (teammate: Teammate) => void
  onAction: (teammate: Teammate, action: Action) => Promise<void>
  /** Null for users who may not change teammates. */
  onChange: ((teammate: Teammate) => void) | null
  /**
   * Null for an id that isn't among the members, and for each id until they are loaded.
   */
  nameOf: (memberId: string) => string | null
  /** Null for users who may not add teammates. */
  onAddTeammate: (() => void) | null
  /** Null for users who may not assign work. */
  onAssign: (() => void) | null
}

/** The list of teammates and the board of their work, both narrowed by the search. */
function Crew({
  data,
  query: typedQuery,
  canAssign,
  onTalk,
  onAction,
  onChange,
  nameOf,
  onAddTeammate,
  onAssign,
}: CrewProps) {
  // While the user types, React first renders with the earlier query and catches up at a lower
  // priority, so a long list doesn't hold up the input. Everything below has to use this value,
  // not `typedQuery`, to gain from that.
  const query = useDeferredValue(typedQuery)
  const { teammates, board } = data
  // The memo lets the render with the earlier query reuse the earlier result instead of filtering
  // again.
  const matchingTeammates = useMemo(() => filterTeammates(teammates, query), [teammates, query])
  const matchingBoard = useMemo(
    () => ({
      working: filterAssignments(board.working, query),
      waitingOnHuman: filterAssignments(board.waitingOnHuman, query),
      queued: filterAssignments(board.queued, query),
      doneToday: filterAssignments(board.doneToday, query),
    }),
    [board, query],
  )
  // Looked up among all teammates, not the matching ones. Otherwise a search that hides the
  // orchestrator would make the board say that the team has none.
  const orchestrator = orchestratorOf(teammates)
  // Gets the unfiltered assignments, since whether a teammate is busy may depend on work that the
  // search hides.
  const beginningOf = useBeginning({ assignments: data.assignments, orchestrator, nameOf })
  // `isIdle` is true for an empty list as well, because `every` holds when there is nothing to
  // check. `hasOwners` leaves out the orchestrator whatever it owns. Resuming needs both the right
  // to assign and an orchestrator to resume.
  return (
    <>
      <Roster
        teammates={matchingTeammates}
        query={query}
        beginningOf={beginningOf}
        canAssign={canAssign}
        onTalk={onTalk}
        onAction={onAction}
        onChange={onChange}
      />
      <OrchestrationBoard
        board={matchingBoard}
        isIdle={data.assignments.every(({ status }) => status === 'done')}
        hasOwners={teammates.some(({ preset, owns }) => preset !== 'orchestrator' && owns.length > 0)}
        orchestrator={orchestrator}
        beginningOf={beginningOf}
        onOpen={useOpenWork()}
        onAddTeammate={onAddTeammate}
        onAssign={onAssign}
        onResume={canAssign && orchestrator ? () => void onAction(orchestrator, 'resume') : null}
      />
    </>
  )
}

/** The teammate that the user talks with. The address has its id, so that notifications can lead to the conversation. */
function useTalk(data: AgenticTeamOverview | null) {
  // The address is the only place where the choice is kept. An id that matches no teammate gives
  // null, which leaves the drawer closed.
  const [parameters, setParameters] = useSearchParams()
  const id = parameters.get('talk')
  // Both ways of changing the address replace its whole query and the current history entry. Going
  // back thus leaves the screen instead of stepping through earlier conversations.
  return {
    teammate: data?.teammates.find(teammate => teammate.id === id) ?? null,
    open: useStable((teammate: Teammate) => setParameters({ talk: teammate.id }, { replace: true })),
    close: () => {
      // `id` is still the one from this render after the address has been cleared, so the focus
      // can go back to the button of that teammate. The button may be absent, for instance when
      // the search hides its row; then the focus isn't moved.
      setParameters({}, { replace: true })
      if (id) document.getElementById(talkButtonId(id))?.focus()
    },
  }
}
