/** The results of a run in three tabs: its scenarios, their screenshots and the report. Under them is the bar that fixes failures. */
import { useState } from 'react'
import type { ChangeRequest } from '../../../library/comments'
import { Pane, PaneBody, Tabs } from '../../../ui/kit'
import type { LoadedStage09 } from '../use-stage09'
import { hasPicture, type ScenarioView } from '../words'
import { FixBar } from './fix-bar'
import { ReportTab } from './report-tab'
import styles from './results.module.css'
import { ScenarioList } from './scenario-list'
import { ShotDialog, ShotGrid } from './shots'

interface ResultsPanelProps {
  handle: LoadedStage09
  changeRequest: ChangeRequest | null
  onIgnore: (scenario: ScenarioView) => void
}

/**
 * Holds what has to outlast a change of tab: which tab is chosen and which scenario's screenshot
 * is open. The list and the grid both set the latter, so one dialog serves them both.
 */
export function ResultsPanel({ handle, changeRequest, onIgnore }: ResultsPanelProps) {
  // The run's id is the key of the scenario list below. Another run therefore mounts the list
  // anew, and which rows the user had opened or closed is forgotten.
  const { scenarios, run } = handle.state
  const [tab, setTab] = useState<'scenarios' | 'screenshots' | 'report'>('scenarios')
  /** The scenario whose screenshot is open. */
  const [viewedScenario, setViewedScenario] = useState<ScenarioView | null>(null)
  // Gives both the count on the tab and the tiles of the grid, so the two can't differ.
  const shots = scenarios.filter(hasPicture)
  // Just the chosen tab's content is mounted, so leaving the scenarios also drops the rows' open
  // state. The fix bar stands outside the body and stays under whichever tab is chosen.
  return (
    <Pane aria-label="Scenarios">
      <Tabs
        label="Validation results"
        className={styles.tabs}
        tabs={[
          { id: 'scenarios', label: 'Scenarios', count: scenarios.length },
          { id: 'screenshots', label: 'Screenshots', count: shots.length },
          { id: 'report', label: 'Validation-report.md' },
        ]}
        value={tab}
        onChange={setTab}
        actions={
          tab === 'scenarios' && <span className={styles.order}>Grouped by feature · sorted by result</span>
        }
      />
      <PaneBody flush={tab === 'scenarios'}>
        {tab === 'scenarios' && (
          <ScenarioList key={run?.id} handle={handle} onView={setViewedScenario} onIgnore={onIgnore} />
        )}
        {tab === 'screenshots' && <ShotGrid handle={handle} shots={shots} onView={setViewedScenario} />}
        {tab === 'report' && <ReportTab state={handle.state} changeRequest={changeRequest} />}
      </PaneBody>
      <FixBar handle={handle} />
      {viewedScenario && (
        <ShotDialog handle={handle} scenario={viewedScenario} onClose={() => setViewedScenario(null)} />
      )}
    </Pane>
  )
}
