/** The workspace's projects, one row each, and the search through them. */
import { Search } from 'lucide-react'
import { useDeferredValue, useMemo, useState } from 'react'
import type { ProjectCard } from '../../../main/session/records'
import { toolCount, useIntegrationsChanged } from '../../integrations/catalog'
import { useApi, useNow } from '../../ui/data'
import { Button, EmptyState, PageHeader, SearchInput } from '../../ui/kit'
import { useStageAccess } from '../../ui/session'
import { cardView, matchProjects } from './card-view'
import { ProjectListCard, type ProjectListCardProps } from './project-row'
import styles from './projects-screen.module.css'

const MINUTE = 60_000
/** These rows are drawn first. They are more than the tallest window shows. */
const FIRST_ROWS = 30

type ProjectListProps = { projects: ProjectCard[] } & Pick<ProjectListCardProps, 'onAction' | 'onMenu'>

export function ProjectList({ projects, ...rowHandlers }: ProjectListProps) {
  const [search, setSearch] = useState('')
  // The rows in sight come first. Neither typing nor a fresh answer waits for all the others.
  const cards = useDeferredValue(projects, projects.slice(0, FIRST_ROWS))
  const query = useDeferredValue(search)
  const matches = useMemo(() => matchProjects(cards, query), [cards, query])
  const viewOf = useCardViews()
  return (
    <>
      <PageHeader
        title="Projects"
        subtitle="Every product you are building with the pipeline, and where each one stands."
        aside={
          <SearchInput label="Search projects" value={search} onQuery={setSearch} className={styles.search} />
        }
      />
      {matches.length > 0 ? (
        <ul aria-label="Projects" className={styles.list}>
          {matches.map(card => (
            <ProjectListCard key={card.id} card={card} view={viewOf(card)} {...rowHandlers} />
          ))}
        </ul>
      ) : (
        <EmptyState
          icon={Search}
          title="No matching projects"
          description={`No project name, repository or description contains “${query.trim()}”.`}
          actions={<Button onClick={() => setSearch('')}>Clear search</Button>}
          className={styles.middle}
        />
      )}
    </>
  )
}

/**
 * Answers a function that gives each card its view. A card keeps the same one until a minute has passed or the tools have
 * changed, so that its row isn't drawn again for nothing.
 */
function useCardViews() {
  const { data, reload } = useApi('pipeline.integrationsSummary', () =>
    window.plovin!.pipeline.integrationsSummary(),
  )
  useIntegrationsChanged(reload)

  const connected = data?.connected
  const { canApprove } = useStageAccess()
  const now = useDeferredValue(useNow({ everyMs: MINUTE }))

  return useMemo(() => {
    const tools = connected === undefined ? null : toolCount({ connected })
    const views = new WeakMap<ProjectCard, ReturnType<typeof cardView>>()
    return (card: ProjectCard) => {
      const view = views.get(card) ?? cardView(card, tools, canApprove, now)
      views.set(card, view)
      return view
    }
  }, [connected, canApprove, now])
}
