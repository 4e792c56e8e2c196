/** The scenarios of each feature. The first that fails shows at once what the browser saw. */
import { useState } from 'react'
import { counted } from '../../../ui/format'
import { List } from '../../../ui/kit'
import { byFeature, isOpenFailure } from '../words'
import styles from './results.module.css'
import { ScenarioRow, type ScenarioRowProps } from './scenario-row'

type ScenarioListProps = Pick<ScenarioRowProps, 'handle' | 'onView' | 'onIgnore'>

export function ScenarioList(props: ScenarioListProps) {
  const { scenarios, working, featuresDoc } = props.handle.state
  /** Whether a press has opened or closed a scenario, by its key. */
  const [turned, setTurned] = useState<Readonly<Record<string, boolean>>>({})
  if (!scenarios.length) {
    return (
      <p className={styles.none}>
        {working ? `The agent is planning the scenarios from ${featuresDoc}…` : 'No scenarios yet.'}
      </p>
    )
  }
  const groups = byFeature(scenarios)
  const first = groups.flatMap(([, own]) => own).find(isOpenFailure)
  return groups.map(([feature, own]) => (
    <section key={feature} aria-label={feature} className={styles.group}>
      <h3 className={styles.feature}>
        {feature} <span className={styles.count}>{counted(own.length, 'scenario')}</span>
      </h3>
      <List inset={24} className={styles.list}>
        {own.map(scenario => {
          const { key } = scenario
          const open = turned[key] ?? scenario === first
          return (
            <ScenarioRow
              key={key}
              {...props}
              scenario={scenario}
              open={open}
              onTurn={() => setTurned({ ...turned, [key]: !open })}
            />
          )
        })}
      </List>
    </section>
  ))
}
