/** The scenarios, grouped by feature. The first one that has failed is open from the start. */
import { useState } from 'react'
import { counted } from '../../../ui/format'
import { List } from '../../../ui/kit'
import { byFeature, isOpenFailure } from '../words'
import styles from './results.module.css'
import { ScenarioRow, type ScenarioRowProps } from './scenario-row'

type ScenarioListProps = Pick<ScenarioRowProps, 'handle' | 'onView' | 'onIgnore'>

export function ScenarioList(props: ScenarioListProps) {
  const { scenarios, working, featuresDoc } = props.handle.state
  /** The scenarios that the user has opened (true) or closed (false), by their keys. */
  const [openByKey, setOpenByKey] = useState<Readonly<Record<string, boolean>>>({})
  if (!scenarios.length) {
    return (
      <p className={styles.none}>
        {working ? `The agent is planning the scenarios from ${featuresDoc}…` : 'No scenarios yet.'}
      </p>
    )
  }

  // The groups hold the same scenario objects as the state, which the comparison by identity
  // further down relies on.
  const groups = byFeature(scenarios)
  // Searched in the order of the groups, so that it is the topmost failure on the screen and not
  // the first in the state. Undefined when nothing fails, and then no row is open by itself.
  const firstFailure = groups.flatMap(([, scenariosOfFeature]) => scenariosOfFeature).find(isOpenFailure)
  return groups.map(([feature, scenariosOfFeature]) => (
    <section key={feature} aria-label={feature} className={styles.group}>
      <h3 className={styles.feature}>
        {feature} <span className={styles.count}>{counted(scenariosOfFeature.length, 'scenario')}</span>
      </h3>
      <List inset={24} className={styles.list}>
        {scenariosOfFeature.map(scenario => {
          const { key } = scenario
          // A choice of the user comes before the default. Once the first failure is closed, its
          // entry is false, and `??` keeps that, where `||` would open the row again. A row
          // without an entry is open just while it is the first failure.
          const isOpen = openByKey[key] ?? scenario === firstFailure
          return (
            <ScenarioRow
              key={key}
              {...props}
              scenario={scenario}
              open={isOpen}
              onTurn={() => setOpenByKey({ ...openByKey, [key]: !isOpen })}
            />
          )
        })}
      </List>
    </section>
  ))
}
