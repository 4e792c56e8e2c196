/** A strip over the screens while an agent works on them: what it does, its log, and the button that stops it. */
import { LoaderCircle } from 'lucide-react'
import { useState } from 'react'
import type { Stage04View } from '../../../../main/stages/design/screen-flow/records'
import { counted } from '../../../ui/format'
import { Button, Icon } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { RunLog, useStageAgent } from '../../common'
import type { LoadedStage04 } from '../use-stage04'
import { designToolOf, unitOf } from '../words'
import styles from './panel.module.css'

/**
 * The hooks stand before the early return because React needs them called in the same order on
 * each render, whether a run is going on or not.
 */
export function WorkingStrip({ handle }: { handle: LoadedStage04 }) {
  const { name } = useStageAgent()
  // Kept here, so it is lost when the panel takes the strip away after a run: the log of the next
  // run begins closed.
  const [isLogOpen, setLogOpen] = useState(false)
  const { working, log } = handle.state
  if (!working) return null

  // May be empty, and then “Working…” stands in for it.
  const { activity } = working
  return (
    <div className={styles.working}>
      <div className={styles.doing}>
        <Icon icon={LoaderCircle} className={styles.spin} />
        <span role="status" className={styles.task}>
          {name} is {taskOf(handle.state, working)}
        </span>
        <code title={activity} className={styles.activity}>
          {activity || 'Working…'}
        </code>
        <Button size="sm" variant="ghost" aria-expanded={isLogOpen} onClick={() => setLogOpen(!isLogOpen)}>
          {isLogOpen ? 'Hide log' : 'Log'}
        </Button>
        {/* What is remembered from an earlier visit may have ended since. */}
        {!handle.remembered && (
          <StageActionsGuard>
            <Button size="sm" variant="ghost" title="Stop the run" onClick={handle.cancel}>
              Stop
            </Button>
          </StageActionsGuard>
        )}
      </div>
      {isLogOpen && log.length > 0 && <RunLog live lines={log} className={styles.log} />}
    </div>
  )
}

/** "adding a screen in Pen.dev", to follow the agent’s name and "is". */
function taskOf(view: Stage04View, { scope, screenIds }: NonNullable<Stage04View['working']>): string {
  const { one, many } = unitOf(view)
  // There is no default on purpose of type checking: with strict null checks, the declared
  // `string` makes the compiler complain about a scope that has no case.
  switch (scope) {
    case 'import':
      // An import may come from another tool than Pen.dev, so the tool is asked for. The cases
      // below name Pen.dev outright.
      return `importing the design from ${designToolOf(view)}`
    case 'screens':
      // The number is that of the ids given to the run, not of the screens in the view.
      return `redesigning ${counted(screenIds.length, one, many)} in Pen.dev`
    case 'add':
      return `adding a ${one} in Pen.dev`
    case 'gaps':
      return 'designing the missing flows in Pen.dev'
    case 'all':
      // Goes by the mode and not by `unitOf`: here the page is meant as a whole, not the units it
      // is made of.
      return `reworking the ${view.mode === 'single_page' ? 'page' : 'screens'} in Pen.dev`
  }
}
