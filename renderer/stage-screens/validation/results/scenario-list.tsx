/** The scenarios of each feature, and how they have ended. The first that fails shows at once what the browser saw. */
import { EyeOff, Image, Maximize2, Undo2 } from 'lucide-react'
import { useState } from 'react'
import { counted, seconds } from '../../../ui/format'
import { Button, List, ListRow, Pill, Sign } from '../../../ui/kit'
import { useStageAccess } from '../../../ui/session'
import { byFeature, hasPicture, isOpenFailure, type ScenarioView, SIGN } from '../standing'
import type { LoadedStage09 } from '../use-stage09'
import styles from './results.module.css'
import { Shot } from './shots'

export interface ScenarioListProps {
  s: LoadedStage09
  onView: (scenario: ScenarioView) => void
  onIgnore: (scenario: ScenarioView) => void
}

export function ScenarioList(props: ScenarioListProps) {
  const { scenarios, working, featuresDoc } = props.s.state
  /** Those that a press has opened or closed. */
  const [turned, setTurned] = useState<readonly string[]>([])
  if (!scenarios.length) {
    return (
      <p className={styles.none}>
        {working ? `The agent is planning the scenarios from ${featuresDoc}…` : 'No scenarios yet.'}
      </p>
    )
  }
  const turn = (key: string) =>
    setTurned(turned.includes(key) ? turned.filter(each => each !== key) : [...turned, key])
  const groups = byFeature(scenarios)
  const first = groups.flatMap(([, own]) => own).find(isOpenFailure)
  return groups.map(([feature, own]) => (
    <section key={feature} aria-label={feature} className={styles.group}>
      <h3 className={styles.feature}>
        {feature} <span className={styles.count}>{counted(own.length, 'scenario')}</span>
      </h3>
      <List inset={24} className={styles.list}>
        {own.map(scenario => (
          <ScenarioRow
            key={scenario.key}
            {...props}
            scenario={scenario}
            open={(scenario === first) !== turned.includes(scenario.key)}
            onTurn={() => turn(scenario.key)}
          />
        ))}
      </List>
    </section>
  ))
}

interface ScenarioRowProps extends ScenarioListProps {
  scenario: ScenarioView
  open: boolean
  onTurn: () => void
}

function ScenarioRow({ s, scenario, open, onTurn, onView, onIgnore }: ScenarioRowProps) {
  const { canRun } = useStageAccess()
  const { key, name, status, error, ignored, passedOnRetry, durationMs } = scenario
  const { phase, autoFix } = s.state
  const canIgnore = canRun && status === 'failed' && phase !== 'running' && phase !== 'approved'
  const held = s.held || autoFix.active !== null
  const failed = isOpenFailure(scenario)
  const opened = open && error !== null
  const ignore = canIgnore && !ignored && (
    <Button
      size="sm"
      variant="ghost"
      icon={EyeOff}
      disabled={held}
      className={opened ? undefined : styles.onReach}
      onClick={() => onIgnore(scenario)}
    >
      Ignore
    </Button>
  )
  return (
    <ListRow
      sign={
        ignored ? (
          <Sign state="skipped" label="failed, ignored" />
        ) : (
          <Sign state={SIGN[status]} label={status} />
        )
      }
      name={name}
      whole
      className={ignored ? styles.ignored : undefined}
      detail={
        ignored ? (
          <span title={ignored.note}>Ignored: {ignored.note}</span>
        ) : (
          (failed && !opened && error && <code title={error}>{error}</code>) || undefined
        )
      }
      detailTone={ignored ? undefined : 'danger'}
      actions={
        <span className={styles.actions}>
          {canIgnore && ignored && (
            <Button
              size="sm"
              variant="ghost"
              icon={Undo2}
              disabled={held}
              onClick={() => s.stopIgnoring({ kind: 'scenario', id: key })}
            >
              Undo
            </Button>
          )}
          {!opened && ignore}
          {passedOnRetry && (
            <Pill size="sm" tone="warning" mono>
              passed on retry 2
            </Pill>
          )}
          {hasPicture(scenario) && !opened && (
            <Button
              size="sm"
              variant="ghost"
              icon={Image}
              aria-label={`Screenshot of ${key}`}
              onClick={() => onView(scenario)}
            />
          )}
        </span>
      }
      time={<span className={styles.time}>{seconds(durationMs)}</span>}
      tone={failed ? 'danger' : status === 'running' ? 'accent' : undefined}
      muted={status === 'queued'}
      expanded={error === null ? undefined : opened}
      onClick={error === null ? undefined : onTurn}
    >
      {opened && (
        <div className={styles.failure}>
          {hasPicture(scenario) && (
            <button
              type="button"
              aria-label={`Screenshot of ${key}`}
              className={styles.picture}
              onClick={() => onView(scenario)}
            >
              <Shot s={s} scenario={key} />
            </button>
          )}
          <div className={styles.words}>
            <p className={failed ? styles.error : styles.past}>{error}</p>
            <p className={styles.path}>{scenario.screenshot?.split('/').slice(-2).join('/') ?? key}</p>
            <div className={styles.buttons}>
              {hasPicture(scenario) && (
                <Button size="sm" icon={Maximize2} onClick={() => onView(scenario)}>
                  Open the screenshot
                </Button>
              )}
              {ignore}
            </div>
          </div>
        </div>
      )}
    </ListRow>
  )
}
