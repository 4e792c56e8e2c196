/** Where everybody in the workspace is working right now. */
import { Users } from 'lucide-react'
import { useDeferredValue, useMemo, useState } from 'react'
import { useNavigate } from 'react-router'
import type { MemberWork, TeamMember, TeamOverview } from '../../../main/team/records'
import { type Loaded, useStable } from '../../ui/data'
import { Page } from '../../ui/frame/page'
import { EmptyState, InlineAlert, PageHeader, SearchInput } from '../../ui/kit'
import { useWorkspace } from '../../ui/session'
import {
  FirstAnswer,
  filterMembers,
  type MemberSort,
  Summary,
  sortMembers,
  useOpenStage,
  useTeamOverview,
} from '../common'
import { InviteButton } from './invite-button'
import { InviteMemberDialog } from './invite-dialog'
import { MembersTable } from './members-table'
import { PipelineMap } from './pipeline-map'
import { ProjectFilter } from './project-filter'
import styles from './team.module.css'

export function TeamScreen() {
  const team = useTeamOverview()
  const { me } = useWorkspace()
  const [query, setQuery] = useState('')
  const [projectId, setProjectId] = useState<string | null>(null)
  const [inviting, setInviting] = useState(false)
  const [notice, setNotice] = useState<string | null>(null)
  const { data } = team
  // One that was deleted meanwhile hides nobody.
  const chosen = data?.projects.find(({ id }) => id === projectId) ?? null
  const workspace = data?.workspace.name ?? me?.workspace?.name ?? 'your workspace'
  const invite = () => setInviting(true)

  return (
    <Page
      crumbs={[{ label: 'Team' }]}
      actions={
        <>
          <ProjectFilter projects={data?.projects ?? null} chosen={chosen} onChoose={setProjectId} />
          {/* Before there is a team to see, trying again leads on. */}
          <InviteButton variant={data || team.loading ? 'primary' : 'secondary'} onClick={invite} />
        </>
      }
    >
      <PageHeader
        title="Team"
        subtitle={`Where each member of ${workspace} is working right now, across projects and pipeline stages.`}
        aside={
          <SearchInput label="Search members" value={query} onQuery={setQuery} className={styles.search} />
        }
      />
      {notice && (
        <InlineAlert tone="success" onDismiss={() => setNotice(null)}>
          {notice}
        </InlineAlert>
      )}
      {data ? (
        <Overview team={team} data={data} query={query} projectId={chosen?.id ?? null} onInvite={invite} />
      ) : (
        <FirstAnswer loaded={team} name="Team" className={styles.middle} />
      )}
      {inviting && (
        <InviteMemberDialog
          onClose={() => setInviting(false)}
          onInvited={message => {
            setInviting(false)
            setNotice(message)
            team.reload()
          }}
        />
      )}
    </Page>
  )
}

interface OverviewProps {
  team: Loaded<TeamOverview>
  data: TeamOverview
  query: string
  projectId: string | null
  onInvite: () => void
}

function Overview({ team, data, projectId, onInvite, ...typed }: OverviewProps) {
  // In a large company the list takes longer than a letter.
  const query = useDeferredValue(typed.query)
  const { members, projects, summary } = data
  const [sort, setSort] = useState<MemberSort>('activity')
  const navigate = useNavigate()
  const open = useOpenStage(projects)
  const chat = useStable(
    ({ id }: TeamMember) => void navigate(`/team/messages?member=${encodeURIComponent(id)}`),
  )
  const openWork = useStable(({ projectId: id, projectName: name, repository, stageNumber }: MemberWork) =>
    open({ id, name, repository }, stageNumber),
  )
  const byId = useMemo(() => new Map(members.map(member => [member.id, member])), [members])
  const shown = useMemo(
    () => (projectId ? projects.filter(({ id }) => id === projectId) : projects),
    [projects, projectId],
  )
  const found = useMemo(
    () => sortMembers(filterMembers(members, query, projectId), sort),
    [members, query, projectId, sort],
  )
  return (
    <>
      <Summary
        figures={[
          { value: summary.members, label: summary.members === 1 ? 'member' : 'members' },
          { value: summary.activeNow, label: 'active now' },
          {
            value: summary.projectsInMotion,
            label: summary.projectsInMotion === 1 ? 'project in motion' : 'projects in motion',
          },
          { value: summary.waitingOnHuman, label: 'waiting on a human', asks: true },
        ]}
        updatedAt={team.updatedAt}
        error={team.error}
      />
      <PipelineMap projects={shown} members={byId} onOpen={open} />
      <MembersTable
        members={found}
        sort={sort}
        onSort={setSort}
        query={query}
        onChat={chat}
        onOpen={openWork}
      />
      {members.length <= 1 && !query.trim() && !projectId && (
        <EmptyState
          icon={Users}
          title="You’re the only one here"
          description="Invite the people you build with: you’ll see where each of them is working and can talk to them without leaving the app."
          actions={<InviteButton onClick={onInvite} />}
          className={styles.alone}
        />
      )}
    </>
  )
}
