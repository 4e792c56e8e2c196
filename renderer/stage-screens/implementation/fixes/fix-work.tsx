/** Shows the output of fixes that a later stage has asked for: `FixRound` of all together while they are made, `FixWork` of a single one. */
import type { ReturnFixRound, ReturnFixTask, TrackerLine } from '../../../../main/stages/build/phases/records'
import { pad2 } from '../../../ui/format'
import { Pane, Panes, useStoredLines } from '../../common'
import { useProgramName } from '../output'
import { BuildError, type BuildErrorProps } from '../start/build-error'
import { CurrentFixTask } from '../tasks/current-fix'
import { Terminal } from '../terminal/terminal'
import type { LoadedStage06 } from '../use-stage06'
import styles from './fixes.module.css'
import { type FollowedFixes, fixKey, testingLog } from './testing-fixes'

export function FixRound({ handle, onSkip }: Pick<BuildErrorProps, 'handle' | 'onSkip'>) {
  const { terminal, working, loopReturn } = handle.state
  const from = loopReturn ? ` · returned from ${pad2(loopReturn.from)}` : ''
  return (
    <Panes>
      <Pane aria-label="Fix round">
        <BuildError handle={handle} onSkip={onSkip} className={styles.error} />
        <Terminal
          lines={terminal}
          title={`${useProgramName()} · fix round${from}`}
          meta={null}
          live={working?.fixing ?? false}
        />
      </Pane>
    </Panes>
  )
}

interface FixWorkProps {
  handle: LoadedStage06
  fixes: ReturnFixRound
  task: ReturnFixTask
  /** What the agent of the testing stage writes at the moment, be it on this fix or another. */
  live: FollowedFixes['live']
}

export function FixWork({ handle, fixes, task, live }: FixWorkProps) {
  const { number, tasks, testingStage } = fixes
  const position = tasks.indexOf(task) + 1
  const key = fixKey(task)
  const liveOutput = live && live.key === key ? live : null
  const stored = useStoredLines<TrackerLine>(liveOutput ? null : `${task.id}:${task.status}`, async () => {
    // The build only mends what the testing stage couldn’t. So where it has written something, that is the latest.
    const buildLog = await handle.taskLog(number, task.id)
    if (!buildLog.ok || buildLog.data.length || !key) return buildLog
    return testingLog(handle.state.projectId, key)
  })
  const isLive = liveOutput !== null || task.status === 'in_progress'
  const from = testingStage === null ? 'Testing' : `stage ${pad2(testingStage)}`
  return (
    <Panes>
      <Pane aria-label="Fix">
        <CurrentFixTask task={task} position={position} live={isLive} testingStage={testingStage} />
        <Terminal
          key={task.id}
          lines={liveOutput?.lines ?? stored.lines}
          loading={stored.loading}
          error={stored.error}
          title={`${useProgramName()} · fix ${position} · ${from}`}
          meta={null}
          live={isLive}
        />
      </Pane>
    </Panes>
  )
}
