/** Samples of the parts that stage screens share, and of the figures and lines that tell how far something is. */
import {
  Box,
  GitBranch,
  Hand,
  Hash,
  LoaderCircle,
  OctagonAlert,
  ShieldCheck,
  SquareTerminal,
  Timer,
  TrendingDown,
  TrendingUp,
} from 'lucide-react'
import {
  Badge,
  Card,
  ChartHead,
  CounterTile,
  GateCard,
  KpiTile,
  ProgressBar,
  SegmentedProgress,
  type SegmentState,
  StageRunHeader,
  StatStrip,
  SummaryTile,
} from '../../ui/kit'
import { Row, Spec, Stack } from '../layout'
import { Lists } from './lists'
import styles from './samples.module.css'

/** So many segments in the same state. */
const segments = (count: number, state: SegmentState) => Array<SegmentState>(count).fill(state)

/**
 * Six done, one current and three pending make ten segments, with the current one in seventh
 * place, as the hand-written "Stage 7 of 10" says. The label isn't computed from the array, so a
 * change to these counts needs the same change in the label and the caption.
 */
const DESIGN_SEGMENTS: SegmentState[] = [...segments(6, 'done'), 'current', ...segments(3, 'pending')]
/**
 * Passed both as the segments and as their titles, so index 0 is a done segment titled "done",
 * index 1 a current one titled "current", and so on. The caption repeats this order by hand. The
 * type rejects a state that doesn't exist, but it doesn't complain when one is left out.
 */
const EVERY_STATE: SegmentState[] = ['done', 'current', 'review', 'failed', 'pending']

/**
 * Takes no props and keeps no state itself: the run, the gates and the progress figures are fixed,
 * so it renders the same samples each time. The Spec ids are written out by hand and have to stay
 * distinct, because they are what tells one sample from another.
 */
export function Stage() {
  // The inline progress arrays must add up to what their labels say. Four done, one in review and
  // three pending make "4 of 8", so a segment in review counts towards the total but not as done;
  // the same holds for 11 plus one, "11 of 12". In the fluid sample three done come before the
  // failed one, which puts the failure at stage 4, and six pending bring the total to ten.
  return (
    <Stack>
      <Spec id="stage-run-header" stretch>
        <StageRunHeader
          number={6}
          title="Implementation"
          badge={<Badge status="running" />}
          meta={[
            { icon: Hash, label: 'Run #12' },
            { icon: SquareTerminal, label: 'Claude Code + VASK' },
            { icon: GitBranch, label: 'plovin/stage-06-phase-2', mono: true },
            { icon: Timer, label: '14m 05s' },
          ]}
          gate={
            <GateCard
              icon={LoaderCircle}
              spin
              title="Phase 2 of 3 in progress"
              description="Each phase ends with a pull request for you to review. Testing starts once all are merged."
            />
          }
        />
      </Spec>
      <div className={styles.thirds}>
        <Spec id="gate-success" stretch>
          <GateCard
            fluid
            tone="success"
            icon={ShieldCheck}
            title="Approved by Ines Moreau"
            description="Stage 07 can start."
          />
        </Spec>
        <Spec id="gate-warning" stretch>
          <GateCard
            fluid
            tone="warning"
            icon={Hand}
            title="Pre-flight passed, waiting for you"
            description="Production deploys never start by themselves."
          />
        </Spec>
        <Spec id="gate-danger" stretch>
          <GateCard
            fluid
            tone="danger"
            icon={OctagonAlert}
            title="Stopped at step 4 of 7"
            description="Nothing was exposed; the old version still answers."
          />
        </Spec>
        <Spec id="gate-summary" stretch>
          <GateCard fluid className={styles.spread}>
            <CounterTile label="Passed" value={4} tone="success" />
            <CounterTile label="Needs review" value={1} tone="warning" />
            <CounterTile label="Running" value={1} tone="accent" />
            <CounterTile label="Queued" value={2} />
          </GateCard>
        </Spec>
        <Spec id="gate-neutral" stretch>
          <GateCard
            fluid
            tone="neutral"
            icon={Box}
            title="Queued"
            description="Starts once stage 07 is approved."
          />
        </Spec>
      </div>
      <Spec id="lists" stretch>
        <Lists />
      </Spec>
      <Row label="Pipeline (design)">
        <Spec id="segmented-progress-design" caption="Stage 7 of 10 · Testing in progress">
          <SegmentedProgress segments={DESIGN_SEGMENTS} label="Stage 7 of 10" />
        </Spec>
      </Row>
      <Row label="Estados">
        <Spec id="segmented-progress-states" caption="done · current · review · failed · pending">
          <SegmentedProgress segments={EVERY_STATE} titles={EVERY_STATE} label="One of each state" />
        </Spec>
        <Spec id="segmented-progress-sm" caption="sm">
          <SegmentedProgress
            size="sm"
            segments={[...segments(4, 'done'), 'review', ...segments(3, 'pending')]}
            label="4 of 8 tasks done"
          />
        </Spec>
        <Spec id="segmented-progress-12" caption="12 segmentos (cobertura do 04)">
          <SegmentedProgress segments={[...segments(11, 'done'), 'review']} label="11 of 12 screens done" />
        </Spec>
      </Row>
      <Row label="Fluido">
        <Spec id="segmented-progress-fluid" stretch className={styles.fluid}>
          <SegmentedProgress
            fluid
            segments={[...segments(3, 'done'), 'failed', ...segments(6, 'pending')]}
            label="Failed at stage 4 of 10"
          />
        </Spec>
      </Row>
    </Stack>
  )
}

/**
 * Label and value pairs, the values already formatted as text. The six entries fill the strip that
 * asks for six columns, so a seventh needs another column count. Labels double as React keys and
 * must stay unique. The const assertion keeps each entry a pair, which lets the map take it apart
 * into label and value.
 */
const FIGURES = [
  ['Tasks completed', '173'],
  ['Success rate', '92.5%'],
  ['Avg. task duration', '6m 42s'],
  ['Tokens used', '41.8M'],
  ['Agent cost', '$63.40'],
  ['Human interventions', '21'],
] as const

/**
 * The key does four jobs: it is the bar's tone, its label, the caption and the end of the id, so
 * accent becomes progress-accent with a value of 0.33. Values are fractions of one, not
 * percentages. The bars appear in the order in which the keys are written.
 */
const BARS = { accent: 0.33, warning: 0.69, success: 0.92, danger: 0.15 } as const

/**
 * In the KPI tiles the arrow and the colour say different things: deltaIcon gives the direction of
 * the change, deltaTone whether it is welcome. The average task got 52s shorter, so its arrow
 * points down in the success tone, while four more human interventions point up in the danger
 * tone. Don't derive one from the other.
 */
export function Stats() {
  // Object.keys is typed as plain strings, so the cast is what lets tone index BARS and be passed
  // as a tone. It holds because BARS is a constant with exactly the keys its type names.
  return (
    <Stack>
      <Row label="ProgressBar">
        {(Object.keys(BARS) as (keyof typeof BARS)[]).map(tone => (
          <Spec key={tone} id={`progress-${tone}`} caption={tone} stretch className={styles.bar}>
            <ProgressBar tone={tone} value={BARS[tone]} label={tone} />
          </Spec>
        ))}
      </Row>
      <Spec id="kpi-strip" stretch>
        <StatStrip>
          <KpiTile
            label="Tasks completed"
            value="128"
            delta="18%"
            deltaTone="success"
            deltaIcon={TrendingUp}
            context="vs last 30 days"
          />
          <KpiTile
            label="Success rate"
            value="94.2%"
            delta="2.1 pts"
            deltaTone="success"
            deltaIcon={TrendingUp}
            context="vs last 30 days"
          />
          <KpiTile
            label="Average task"
            value="6m 40s"
            delta="52s"
            deltaTone="success"
            deltaIcon={TrendingDown}
            context="vs last 30 days"
          />
          <KpiTile
            label="Human interventions"
            value="17"
            delta="4"
            deltaTone="danger"
            deltaIcon={TrendingUp}
            context="vs last 30 days"
          />
        </StatStrip>
      </Spec>
      <Spec id="stat-strip-columns" stretch>
        <StatStrip columns={6}>
          {FIGURES.map(([label, value]) => (
            <KpiTile key={label} label={label} value={value} context="vs prev. 14d" />
          ))}
        </StatStrip>
      </Spec>
      <Spec id="chart-head" stretch>
        <Card>
          <ChartHead
            title="Agentic delivery vs. man-hour estimate"
            note="What each stage was estimated to take a human team, against what it actually took with agents"
            legend={[
              { label: 'Estimate', tone: 'ghost' },
              { label: 'Agent runtime', tone: 'accent' },
              { label: 'Human review', tone: 'inverse' },
            ]}
          />
        </Card>
      </Spec>
      <Spec id="summary-tiles" stretch className={styles.summary}>
        <SummaryTiles />
      </Spec>
    </Stack>
  )
}

/**
 * Exported apart from Stats, which renders it inside its own Spec. The component brings the row of
 * tiles but no Spec or id, so whoever renders it decides on the frame around it.
 */
export function SummaryTiles() {
  // The tiles sit in the same spread class that the gate summary in Stage uses, so a change to
  // that class moves both. Values are numbers here, unlike the formatted strings of the KPI tiles.
  return (
    <div className={styles.spread}>
      <SummaryTile label="Features" value={12} />
      <SummaryTile label="Phases" value={3} />
      <SummaryTile label="Migrations" value={2} />
      <SummaryTile label="Scenarios passed" value={24} />
    </div>
  )
}
