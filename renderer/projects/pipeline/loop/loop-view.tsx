/** A loop project’s current iteration as a picture, with what is known of its stages, phases and rounds beside it. */
import { type ReactNode, useRef, useState } from 'react'
import type { Project, ProjectLoop } from '../../../../main/session/records'
import { InlineAlert } from '../../../ui/kit'
import { type PipelineFile, PipelineFileCard } from '../../pipeline-file'
import { NextUpCard, nextUpOf } from '../rail/next-up'
import type { ToolStatuses } from '../stages/rules'
import { defaultSelectedStage } from '../waiting-stage'
import { BacklogDrawer, backlogCounts } from './backlog-drawer'
import { IterationCards, NextIterationBanner } from './iterations'
import { canStartNextIteration, currentIteration } from './loop'
import { LoopCanvas } from './loop-canvas'
import type { LoopData } from './loop-data'
import { LoopPhasesCard } from './loop-phases-card'
import styles from './loop-view.module.css'
import { StageDetailCard } from './stage-detail-card'

interface LoopViewProps {
  project: Project & { loop: ProjectLoop }
  /**
   * The iterations and the backlog, each with its own loading state and error, and one `reload`
   * for both.
   */
  data: LoopData
  statuses: ToolStatuses
  /** The number of the stage that the user has chosen. Null until they choose one. */
  selected: number | null
  onSelect: (stageNumber: number) => void
  /** Has to load the project again. */
  onChanged: () => void
  onChangePipeline: () => void
  /**
   * Without it, the rail has no card for the file.
   */
  pipelineFile?: PipelineFile
  /** The head of the page. */
  children: ReactNode
}

/**
 * Works out once which stage is shown, which iteration is current and how much backlog is open,
 * and hands the same values to the canvas, the cards and the rail. The chosen stage is kept by the
 * parent: a click on the canvas goes out through `onSelect` and comes back as `selected`. Only
 * whether the backlog is open is state of this component.
 */
export function LoopView({
  project,
  data,
  statuses,
  selected,
  onSelect,
  onChanged,
  onChangePipeline,
  pipelineFile,
  children,
}: LoopViewProps) {
  // The canvas and the phases card rely on this order. `toSorted` leaves the project's own array
  // as it was.
  const stages = project.stages.toSorted((a, b) => a.number - b.number)
  const shownNumber = selected ?? defaultSelectedStage(project)
  // A number that no stage has, such as a choice that outlived its stage, falls back to the first
  // stage. Without any stages this is undefined: the canvas then gets null and the rail has no
  // detail card.
  const shownStage = stages.find(({ number }) => number === shownNumber) ?? stages[0]
  const nextUp = nextUpOf(project, statuses)

  // Empty while loading, after a failed first load, and for a service that doesn't run loops.
  const iterations = data.iterations.data?.items ?? []
  // A running iteration wins over the one whose number the project names. If neither is in the
  // list, the target date below becomes null. With iteration 2 running and the project still at 1,
  // the date is that of iteration 2.
  const iteration =
    iterations.find(({ status }) => status === 'running') ??
    iterations.find(({ number }) => number === currentIteration(project))

  const backlog = data.backlog.data?.items ?? []
  const openBacklog = backlogCounts(backlog).open
  // While this is true, the drawer takes the place of the whole rail. The main column stays as it
  // is.
  const [isBacklogOpen, setBacklogOpen] = useState(false)
  // The card that opens the backlog gets the focus back when that is closed.
  const backlogButton = useRef<HTMLButtonElement>(null)

  return (
    <div className={styles.room}>
      <div className={styles.view}>
        <div className={styles.main}>
          {children}
          {canStartNextIteration(project) && (
            <NextIterationBanner
              project={project}
              openBacklog={openBacklog}
              onStarted={() => {
                // The project is loaded apart from the iterations and the backlog, so a new
                // iteration needs both calls. With only the first, the cards could go on showing
                // the old lists.
                onChanged()
                data.reload()
              }}
            />
          )}
          <LoopCanvas
            project={project}
            stages={stages}
            selected={shownStage?.number ?? null}
            onSelect={onSelect}
            targetDate={iteration?.targetDate ?? null}
          />
          {data.iterations.error && !data.iterations.data && (
            <InlineAlert tone="danger">{data.iterations.error}</InlineAlert>
          )}
          <IterationCards
            project={project}
            iterations={iterations}
            loading={data.iterations.loading}
            openBacklog={openBacklog}
            onOpenBacklog={() => setBacklogOpen(true)}
            backlogButtonRef={backlogButton}
          />
        </div>
        {isBacklogOpen ? (
          <BacklogDrawer
            projectId={project.id}
            items={backlog}
            loading={data.backlog.loading}
            error={data.backlog.error}
            onClose={() => {
              setBacklogOpen(false)
              // The button belongs to the iteration cards, which stay on the page while the drawer
              // is open, so it is there to take the focus.
              backlogButton.current?.focus()
            }}
            onChanged={data.reload}
          />
        ) : (
          <aside aria-label="Stage rail" className={styles.rail}>
            {shownStage && <StageDetailCard project={project} stage={shownStage} statuses={statuses} />}
            {pipelineFile && (
              <PipelineFileCard
                project={project}
                state={pipelineFile.state}
                onChanged={onChanged}
                refresh={pipelineFile.refresh}
              />
            )}
            <LoopPhasesCard
              project={project}
              stages={stages}
              onChangePipeline={onChangePipeline}
              onChanged={onChanged}
            />
            {nextUp && <NextUpCard {...nextUp} />}
          </aside>
        )}
      </div>
    </div>
  )
}
