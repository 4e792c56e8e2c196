/** The agent at work on a design that has no screens yet. */
import { LoaderCircle } from 'lucide-react'
import { Icon } from '../../../ui/kit'
import { RunLog, useStageAgent, WorkingLine } from '../../common'
import type { LoadedStage04 } from '../use-stage04'
import { designToolOf } from '../words'
import styles from './start.module.css'

export function FirstWork({ handle }: { handle: LoadedStage04 }) {
  const { name } = useStageAgent()
  const { mode, log, featuresDoc } = handle.state
  const tool = designToolOf(handle.state)
  const [doing, how] = {
    import: [
      `importing the design from ${tool}`,
      `It reads the design’s frames, tokens and components without changing anything, lists every screen and the flows between them, and writes DESIGN.md. Then Plovin exports a thumbnail of each screen from ${tool}.`,
    ],
    single_page: [
      'designing the page in Pen.dev',
      'It reads the SPEC and the styleguide, sets up the tokens and components, then draws the page section by section, top to bottom — you can watch it in Pen.dev.',
    ],
    flow: [
      'designing the screens in Pen.dev',
      `It reads ${featuresDoc} and the styleguide, sets up the tokens and components, then draws every screen — you can watch it in Pen.dev. A full flow takes a while.`,
    ],
  }[mode]
  return (
    <div className={styles.work}>
      <Icon icon={LoaderCircle} size={20} className={styles.spin} />
      <h2 className={styles.title}>
        {name} is {doing}
      </h2>
      <p className={styles.how}>{how}</p>
      {log.length > 0 && <RunLog live lines={log} className={styles.log} />}
      <WorkingLine handle={handle} className={styles.doing} />
    </div>
  )
}
