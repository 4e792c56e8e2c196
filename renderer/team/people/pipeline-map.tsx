/** A table of all projects and their stages: the state of each stage, and who is working on it. */
import { Check, Folder } from 'lucide-react'
import { memo, useDeferredValue } from 'react'
import { standingOf } from '../../../common/whose-turn'
import type { TeamMember, TeamProject } from '../../../main/team/records'
import { pad2 } from '../../ui/format'
import { cx, Icon, STAGE_STATUS_LABEL, type StageStanding } from '../../ui/kit'
import { TeamAvatar } from '../common'
import styles from './pipeline-map.module.css'

/**
 * The table has at least this many stage columns, even when there are no projects. A stage with a
 * higher number widens it.
 */
const MIN_COLUMNS = 10
/** How many avatars a stage shows. More than these are counted. */
const MOST_FACES = 3
/** In pixels: the first column's width, as in the style sheet, and the least of the others. A narrower window scrolls. */
const PROJECT_WIDTH = 220
/**
 * Both widths go into the table's least width: with 10 stages that is 220 + 10 × 80 = 1020 pixels.
 * If the first column's width changes in the style sheet, PROJECT_WIDTH has to follow.
 */
const STAGE_WIDTH = 80
/** So many rows are drawn at first: more can't be seen without scrolling. */
const FIRST_ROWS = 10

/**
 * Each tone is also looked up as a class in the style sheet, for the swatches of the legend as
 * well as for the cells, so a renamed tone needs its class renamed too.
 */
type Tone = 'done' | 'progress' | 'review' | 'failed' | 'idle'

/**
 * Several standings share a tone: a queued stage looks like a running one, and an interrupted one
 * like one that needs review. Only the cell's label still tells them apart. Because this is a full
 * Record, a new standing doesn't compile until it is given a tone here.
 */
const CELL_TONE: Readonly<Record<StageStanding, Tone>> = {
  done: 'done',
  running: 'progress',
  queued: 'progress',
  needs_review: 'review',
  interrupted: 'review',
  failed: 'failed',
  not_started: 'idle',
}

/**
 * The order here is the order on screen. A tone that is missing here would still colour cells, but
 * nothing would explain it.
 */
const LEGEND: [Tone, string][] = [
  ['done', 'Done'],
  ['progress', 'In progress'],
  ['review', 'Needs review'],
  ['failed', 'Failed'],
  ['idle', 'Not started'],
]

type Members = ReadonlyMap<string, TeamMember>

interface PipelineMapProps {
  projects: TeamProject[]
  /** All members of the workspace, by id. */
  members: Members
  /**
   * Gets the stage's own number, as shown in the column head, not its index in the project's list.
   */
  onOpen: (project: TeamProject, stageNumber: number) => void
}

/**
 * Being memoized, the map is drawn again only when one of its three props changes identity. A
 * caller that builds a new array, map or function on each render would undo that.
 */
export const PipelineMap = memo(function PipelineMap({ projects, members, onOpen }: PipelineMapProps) {
  // The first render gets at most ten rows, and React then draws the full list in a render of
  // lower priority. Later changes of the projects reach the rows in the same deferred way, while
  // the columns follow at once.
  const rows = useDeferredValue(projects, projects.slice(0, FIRST_ROWS))
  // Column numbers count from 1 without gaps: if the highest stage is 12, there is a column 11
  // even when no project has such a stage.
  const columns = Array.from({ length: columnCount(projects) }, (_, index) => index + 1)
  return (
    <section className={styles.panel}>
      <header className={styles.header}>
        <div className={styles.words}>
          <h2 className={styles.title}>Pipeline map</h2>
          <p className={styles.explanation}>
            Each project across the {columns.length} stages. Avatars mark the stage a member is working on.
          </p>
        </div>
        <ul aria-label="Legend" className={styles.legend}>
          {LEGEND.map(([tone, label]) => (
            <li key={tone} className={styles.entry}>
              <span className={cx(styles.swatch, styles[tone])} />
              {label}
            </li>
          ))}
        </ul>
      </header>
      {projects.length === 0 ? (
        <p className={styles.none}>
          <Icon icon={Folder} size={14} />
          No projects yet. Once someone creates one, its stages show up here.
        </p>
      ) : (
        <div className={styles.scroll}>
          <table
            aria-label="Projects by stage"
            className={styles.grid}
            style={{ minWidth: PROJECT_WIDTH + columns.length * STAGE_WIDTH }}
          >
            <thead>
              <tr>
                <th scope="col" className={styles.projectHead}>
                  Project
                </th>
                {columns.map(number => (
                  <th key={number} scope="col" className={styles.number}>
                    {pad2(number)}
                  </th>
                ))}
              </tr>
            </thead>
            <tbody>
              {rows.map(project => (
                <tr key={project.id}>
                  <th scope="row" className={styles.project}>
                    <div title={project.name} className={styles.name}>
                      {project.name}
                    </div>
                    <div title={project.repository} className={styles.repository}>
                      {project.repository}
                    </div>
                  </th>
                  {columns.map(number => (
                    <td key={number} className={styles.place}>
                      <Cell project={project} number={number} members={members} onOpen={onOpen} />
                    </td>
                  ))}
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      )}
    </section>
  )
})

/**
 * Draws one stage of one project: a button that opens it and, beside that, either the people on it
 * or a check mark.
 */
function Cell({
  project,
  number,
  members,
  onOpen,
}: { project: TeamProject; number: number } & Omit<PipelineMapProps, 'projects'>) {
  // Stages are matched by number because a project may skip some, so a position in the list says
  // nothing about the column. Where there is no such stage, the table cell around this stays,
  // empty, and the later stages keep their columns.
  const stage = project.stages.find(each => each.number === number)
  if (!stage) return null
  const { name, status } = stage
  const standing = standingOf(stage)
  const tone = CELL_TONE[standing]
  const membersHere = membersOnStage(stage, members)
  // Serves as both tooltip and accessible name, for instance “Tidewatch · 02 Features · Needs
  // review · Ines Moreau”. With nobody on the stage the joined names are an empty string, which
  // the filter drops, so no separator is left dangling. It lists everybody, also those beyond the
  // avatars shown, which are themselves hidden from screen readers.
  const label = [
    `${project.name} · ${pad2(number)} ${name}`,
    STAGE_STATUS_LABEL[standing],
    membersHere.map(({ displayName }) => displayName).join(', '),
  ]
    .filter(Boolean)
    .join(' · ')
  // Faces take precedence over the check mark: a done stage that somebody is still on shows the
  // avatars and only its tone says that it is done. Five members give three avatars and “+2”.
  return (
    <div className={cx(styles.cell, tone && styles[tone])}>
      <button
        type="button"
        aria-label={label}
        title={label}
        className={styles.stage}
        onClick={() => onOpen(project, number)}
      >
        {name}
      </button>
      {membersHere.length > 0 ? (
        <span aria-hidden className={styles.faces}>
          {membersHere.slice(0, MOST_FACES).map(({ id, displayName, isYou, presence }) => (
            <TeamAvatar
              key={id}
              name={displayName}
              you={isYou}
              size="xs"
              dim={presence.status === 'offline'}
            />
          ))}
          {membersHere.length > MOST_FACES && (
            <span className={styles.more}>+{membersHere.length - MOST_FACES}</span>
          )}
        </span>
      ) : (
        status === 'done' && <Icon icon={Check} size={12} className={styles.check} />
      )}
    </div>
  )
}

/**
 * The highest stage number counts, not how many stages there are. Without projects nothing is
 * spread into Math.max, and the minimum remains.
 */
const columnCount = (projects: TeamProject[]) =>
  Math.max(MIN_COLUMNS, ...projects.flatMap(({ stages }) => stages.map(({ number }) => number)))

/** Leaves out ids of members who have left the workspace. */
const membersOnStage = ({ memberIds }: TeamProject['stages'][number], members: Members) =>
  memberIds.map(id => members.get(id)).filter(member => member !== undefined)
