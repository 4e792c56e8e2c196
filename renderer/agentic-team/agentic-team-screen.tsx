/** The workspace's AI teammates: how each of them stands, what waits for a person, and the board of their work. */
import { Bot, Plus } from 'lucide-react'
import { useDeferredValue, useMemo, useState } from 'react'
import { useSearchParams } from 'react-router'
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

type Open =
  | { dialog: 'teammate'; teammate: Teammate | null }
  | { dialog: 'remove'; teammate: Teammate }
  | { dialog: 'work'; teammate: Teammate | null }

export function AgenticTeamScreen() {
  const team = useAgenticTeamOverview()
  const members = useApi('workspace.members', () => window.plovin!.workspace.members())
  const { me } = useWorkspace()
  const [query, setQuery] = useState('')
  const [open, setOpen] = useState<Open | null>(null)
  const [notice, setNotice] = useState<string | null>(null)
  const talk = useTalk(team.data)
  const { data, follow } = team
  const mayManage = me?.permissions.canManageMembers ?? false
  const mayAssign = mayManage || (me?.permissions.canApproveDocuments ?? false)
  const workspace = data?.workspace.name ?? me?.workspace?.name ?? 'your workspace'
  const isEmpty = data?.teammates.length === 0

  const done = (message: string) => {
    setOpen(null)
    setNotice(message)
    follow()
  }
  const act = useActions({ onAssign: teammate => setOpen({ dialog: 'work', teammate }), setNotice, follow })
  const change = useStable((teammate: Teammate) => setOpen({ dialog: 'teammate', teammate }))
  const addTeammate = {
    variant: 'primary',
    icon: Plus,
    disabled: !mayManage,
    title: mayManage ? undefined : 'Only admins add AI teammates.',
    onClick: () => setOpen({ dialog: 'teammate', teammate: null }),
  } as const

  return (
    <Page
      crumbs={[{ label: 'Agentic team' }]}
      actions={
        <>
          <Button
            disabled={!mayAssign || !data?.teammates.length}
            title={
              isEmpty
                ? 'Add a teammate first.'
                : mayAssign
                  ? undefined
                  : 'Product builders and admins assign work.'
            }
            onClick={() => setOpen({ dialog: 'work', teammate: null })}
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
            ? `Waiting for the first teammate in ${workspace}.`
            : `Named agents that own stages in ${workspace} and wait on you at the gate.`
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
              mayAssign={mayAssign}
              onChange={mayManage ? change : null}
              onTalk={talk.open}
              onAction={act}
              nameOf={id => members.data?.find(member => member.id === id)?.displayName ?? null}
              onAddTeammate={mayManage ? addTeammate.onClick : null}
              onAssign={mayAssign ? () => setOpen({ dialog: 'work', teammate: null }) : null}
            />
          )}
        </>
      ) : (
        <FirstAnswer loaded={team} name="Agentic team" className={styles.middle} />
      )}
      {open?.dialog === 'work' && data && (
        <AssignWorkDialog
          teammates={data.teammates}
          preselected={open.teammate}
          onClose={() => setOpen(null)}
          onAssigned={title => done(`Assigned “${title}”.`)}
        />
      )}
      {open?.dialog === 'teammate' && (
        <NewTeammateDialog
          members={members.data ?? []}
          teammate={open.teammate}
          onClose={() => setOpen(null)}
          onSaved={name => done(open.teammate ? `Saved ${name}.` : `${name} joined the roster.`)}
          onRemove={teammate => setOpen({ dialog: 'remove', teammate })}
        />
      )}
      {open?.dialog === 'remove' && (
        <RemoveTeammateDialog
          teammate={open.teammate}
          onClose={() => setOpen(null)}
          onRemoved={() => done(`${open.teammate.name} left the roster.`)}
        />
      )}
    </Page>
  )
}

const figuresOf = ({ summary }: AgenticTeamOverview) => [
  { value: summary.teammates, label: summary.teammates === 1 ? 'teammate' : 'teammates' },
  { value: summary.workingNow, label: 'working now' },
  { value: summary.waitingOnHuman, label: 'waiting on a human', needsPerson: true },
  { value: summary.idle, label: 'idle' },
]

interface CrewProps {
  data: AgenticTeamOverview
  query: string
  mayAssign: boolean
  onTalk: (teammate: Teammate) => void
  onAction: (teammate: Teammate, action: Action) => Promise<void>
  /** Null for those who may not. */
  onChange: ((teammate: Teammate) => void) | null
  nameOf: (memberId: string) => string | null
  /** Null for those who may not. */
  onAddTeammate: (() => void) | null
  onAssign: (() => void) | null
}

function Crew({
  data,
  mayAssign,
  onTalk,
  onAction,
  onChange,
  nameOf,
  onAddTeammate,
  onAssign,
  ...typed
}: CrewProps) {
  const query = useDeferredValue(typed.query)
  const { teammates, board } = data
  const found = useMemo(() => filterTeammates(teammates, query), [teammates, query])
  const shown = useMemo(
    () => ({
      working: filterAssignments(board.working, query),
      waitingOnHuman: filterAssignments(board.waitingOnHuman, query),
      queued: filterAssignments(board.queued, query),
      doneToday: filterAssignments(board.doneToday, query),
    }),
    [board, query],
  )
  const orchestrator = orchestratorOf(teammates)
  const beginningOf = useBeginning({ assignments: data.assignments, orchestrator, nameOf })
  return (
    <>
      <Roster
        teammates={found}
        query={query}
        beginningOf={beginningOf}
        mayAssign={mayAssign}
        onTalk={onTalk}
        onAction={onAction}
        onChange={onChange}
      />
      <OrchestrationBoard
        board={shown}
        isIdle={data.assignments.every(({ status }) => status === 'done')}
        hasOwners={teammates.some(({ preset, owns }) => preset !== 'orchestrator' && owns.length > 0)}
        orchestrator={orchestrator}
        beginningOf={beginningOf}
        onOpen={useOpenWork()}
        onAddTeammate={onAddTeammate}
        onAssign={onAssign}
        onResume={mayAssign && orchestrator ? () => void onAction(orchestrator, 'resume') : null}
      />
    </>
  )
}

/** Who the user talks with stands in the address, so that notices lead there too. */
function useTalk(data: AgenticTeamOverview | null) {
  const [parameters, setParameters] = useSearchParams()
  const id = parameters.get('talk')
  return {
    teammate: data?.teammates.find(each => each.id === id) ?? null,
    open: useStable((teammate: Teammate) => setParameters({ talk: teammate.id }, { replace: true })),
    close: () => {
      setParameters({}, { replace: true })
      if (id) document.getElementById(talkButtonId(id))?.focus()
    },
  }
}
