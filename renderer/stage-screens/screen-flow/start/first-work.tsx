/** The agent at work on a design that has no screens yet. */
import { LoaderCircle } from 'lucide-react'
import type { Stage04View } from '../../../../main/stages/design/screen-flow/records'
import { Icon } from '../../../ui/kit'
import { RunLog, useStageAgent, WorkingLine } from '../../common'
import type { LoadedStage04 } from '../use-stage04'
import { designToolOf } from '../words'
import styles from './start.module.css'

/**
 * `State` in beginning.tsx mounts this while `working` is set and takes it away afterwards, so
 * nothing here handles the end of a run or its failure. The log appears with its first line; until
 * then the heading, the explanation and `WorkingLine` stand alone.
 */
export function FirstWork({ handle }: { handle: LoadedStage04 }) {
  const { name } = useStageAgent()
  const { log } = handle.state
  const { task, explanation } = workWords(handle.state)
  return (
    <div className={styles.work}>
      <Icon icon={LoaderCircle} size={20} className={styles.spin} />
      <h2 className={styles.title}>
        {name} is {task}
      </h2>
      <p className={styles.how}>{explanation}</p>
      {log.length > 0 && <RunLog live lines={log} className={styles.log} />}
      <WorkingLine handle={handle} className={styles.doing} />
    </div>
  )
}

/** What the agent is doing, to follow its name and "is", and what that means in more detail. */
function workWords(state: Stage04View): { task: string; explanation: string } {
  // Only the import texts use this name, since an import can read from different tools. The other
  // two modes name Pen.dev outright.
  const tool = designToolOf(state)
  // Each mode returns and there is no default, so under strict null checks a mode added to the
  // type without a case here fails to compile, as the function could then end without a value.
  switch (state.mode) {
    case 'import':
      return {
        task: `importing the design from ${tool}`,
        explanation: `It reads the design’s frames, tokens and components without changing anything, lists every screen and the flows between them, and writes DESIGN.md. Then Plovin exports a thumbnail of each screen from ${tool}.`,
      }
    case 'single_page':
      return {
        task: 'designing the page in Pen.dev',
        explanation:
          'It reads the SPEC and the styleguide, sets up the tokens and components, then draws the page section by section, top to bottom — you can watch it in Pen.dev.',
      }
    // `featuresDoc` comes from the state because the document’s name isn’t fixed here, whereas the
    // single page is always described as drawn from the SPEC.
    case 'flow':
      return {
        task: 'designing the screens in Pen.dev',
        explanation: `It reads ${state.featuresDoc} and the styleguide, sets up the tokens and components, then draws every screen — you can watch it in Pen.dev. A full flow takes a while.`,
      }
  }
}
