/** The team's overview: which projects and stages everybody is working on right now. */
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

/**
 * Holds what outlasts a refresh: search, chosen project, dialog and notice. Until there is data,
 * FirstAnswer stands in for the overview. Once there is some, the overview is shown even if a
 * later refresh fails, and the error goes to its summary.
 */
export function TeamScreen() {
  const team = useTeamOverview()
  const { me } = useWorkspace()
  const [query, setQuery] = useState('')
  // Only the id is kept. The project itself is looked up in the latest data on each render, so a
  // changed name shows at once.
  const [projectId, setProjectId] = useState<string | null>(null)
  const [isInviting, setIsInviting] = useState(false)
  const [notice, setNotice] = useState<string | null>(null)
  const { data } = team
  // Null also when the chosen project was deleted meanwhile: then all are shown again.
  const chosenProject = data?.projects.find(({ id }) => id === projectId) ?? null
  // Takes the name from the overview, then from the session, then a neutral phrase, so that the
  // subtitle reads well before anything has loaded.
  const workspaceName = data?.workspace.name ?? me?.workspace?.name ?? 'your workspace'
  // Shared by the button at the top and the one in the empty state; both open the same dialog.
  const invite = () => setIsInviting(true)

  return (
    <Page
      crumbs={[{ label: 'Team' }]}
      actions={
        <>
          <ProjectFilter projects={data?.projects ?? null} chosen={chosenProject} onChoose={setProjectId} />
          {/* If the team couldn't be loaded, the main button is the one that tries again. */}
          <InviteButton variant={data || team.loading ? 'primary' : 'secondary'} onClick={invite} />
        </>
      }
    >
      <PageHeader
        title="Team"
        subtitle={`Where each member of ${workspaceName} is working right now, across projects and pipeline stages.`}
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
        <Overview
          team={team}
          data={data}
          query={query}
          projectId={chosenProject?.id ?? null}
          onInvite={invite}
        />
      ) : (
        <FirstAnswer loaded={team} name="Team" className={styles.middle} />
      )}
      {isInviting && (
        <InviteMemberDialog
          onClose={() => setIsInviting(false)}
          onInvited={message => {
            // The dialog is closed before the message is set, as the message appears on the page
            // itself. The reload is needed because the new member isn't in the data already
            // loaded.
            setIsInviting(false)
            setNotice(message)
            team.reload()
          }}
        />
      )}
    </Page>
  )
}

/**
 * The data is passed beside the loader that it comes from, because the parent has already ruled
 * out that it is missing. The loader is still needed for the time of the last update and for the
 * error.
 */
interface OverviewProps {
  team: Loaded<TeamOverview>
  data: TeamOverview
  query: string
  /**
   * The id of a project that still exists, or null for all. The parent passes none that is no
   * longer in the data.
   */
  projectId: string | null
  onInvite: () => void
}

/**
 * Derives both tables from the one answer. The chosen project limits the map and the members,
 * whereas the search limits the members only. The figures above them come ready-made in the answer
 * and follow neither.
 */
function Overview({ team, data, query: typedQuery, projectId, onInvite }: OverviewProps) {
  // In a large company, the list takes longer to draw than the user to type a letter.
  const query = useDeferredValue(typedQuery)
  const { members, projects, summary } = data
  // Kept here and not in the parent, so the order starts from activity again whenever this
  // component is mounted anew.
  const [sort, setSort] = useState<MemberSort>('activity')

  const navigate = useNavigate()
  const openStage = useOpenStage(projects)
  // The id is encoded so that a character such as “&” in it can't end the query parameter early.
  const openChat = useStable(
    ({ id }: TeamMember) => void navigate(`/team/messages?member=${encodeURIComponent(id)}`),
  )
  // A member's work names the project's fields differently from a project, so they are put into
  // the shape that openStage shares with the map.
  const openWork = useStable(({ projectId: id, projectName: name, repository, stageNumber }: MemberWork) =>
    openStage({ id, name, repository }, stageNumber),
  )

  // Holds all members, not the ones found by the search: the map goes on showing everybody's
  // avatar while the user types.
  const membersById = useMemo(() => new Map(members.map(member => [member.id, member])), [members])
  // Without a choice this is the very array from the data, so the memoized map has no new projects
  // to draw.
  const shownProjects = useMemo(
    () => (projectId ? projects.filter(({ id }) => id === projectId) : projects),
    [projects, projectId],
  )
  // Filters first, so that only the members left have to be sorted. It depends on the deferred
  // query, so a keystroke doesn't start this work before the field has been updated.
  const shownMembers = useMemo(
    () => sortMembers(filterMembers(members, query, projectId), sort),
    [members, query, projectId, sort],
  )
  // The invitation at the end goes by the number of all members, not of those shown. A search or a
  // chosen project hides it, because a short list then doesn't mean that the user is alone.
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
          { value: summary.waitingOnHuman, label: 'waiting on a human', needsPerson: true },
        ]}
        updatedAt={team.updatedAt}
        error={team.error}
      />
      <PipelineMap projects={shownProjects} members={membersById} onOpen={openStage} />
      <MembersTable
        members={shownMembers}
        sort={sort}
        onSort={setSort}
        query={query}
        onChat={openChat}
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
