/** How far something is: a bar for a share, a line of segments for stages. The line is the product's own sign. */
import type { ComponentProps } from 'react'
import { pad2 } from '../../format/numbers'
import { cx } from '../cx'
import styles from './progress.module.css'
import { type SegmentState, STAGE_STATUS_LABEL, type StageStanding, segmentOf } from './status'

interface SegmentedProgressProps extends Omit<ComponentProps<'div'>, 'children'> {
  segments: SegmentState[]
  /** A tooltip for each segment. */
  titles?: string[]
  /** The segments share the width that there is. */
  fluid?: boolean
  /** Narrow segments, for a line inside a row or a tab. */
  size?: 'md' | 'sm'
  label: string
}

/** With more segments, the gaps between them would leave no room for the segments themselves. */
const MOST_WITH_GAPS = 40

export function SegmentedProgress({
  segments,
  titles,
  fluid = false,
  size = 'md',
  label,
  className,
  ...rest
}: SegmentedProgressProps) {
  return (
    <div
      role="img"
      aria-label={label}
      className={cx(
        styles.segments,
        fluid && styles.fluid,
        fluid && segments.length > MOST_WITH_GAPS && styles.many,
        size === 'sm' && styles.sm,
        className,
      )}
      {...rest}
    >
      {segments.map((state, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a segment is its place in the line
        <span key={index} title={titles?.[index]} className={cx(styles.segment, styles[state])} />
      ))}
    </div>
  )
}

interface StageProgressProps extends Omit<SegmentedProgressProps, 'segments' | 'titles' | 'label'> {
  stages: StageStanding[]
  label?: string
}

export function StageProgress({ stages, label, ...rest }: StageProgressProps) {
  const doneCount = stages.filter(status => status === 'done').length
  return (
    <SegmentedProgress
      segments={stages.map(segmentOf)}
      titles={stages.map(stageTitle)}
      label={label ?? `${doneCount} of ${stages.length} stages done`}
      {...rest}
    />
  )
}

const stageTitle = (status: StageStanding, index: number) =>
  `Stage ${pad2(index + 1)} — ${STAGE_STATUS_LABEL[status]}`

interface ShareProps extends Omit<ComponentProps<'div'>, 'children'> {
  /** From 0 to 1. */
  value: number
  tone?: 'accent' | 'warning' | 'success' | 'danger'
  label: string
}

type ProgressBarProps = ShareProps | StageProgressProps

export function ProgressBar(props: ProgressBarProps) {
  if ('stages' in props) return <StageProgress fluid {...props} />
  const { value, tone = 'accent', label, className, ...rest } = props
  const share = Math.min(1, Math.max(0, value || 0))
  /** With one decimal. */
  const percent = Math.round(share * 1000) / 10
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
      data-tone={tone}
      className={cx(styles.bar, className)}
      {...rest}
    >
      <div className={styles.fill} style={{ width: `${percent}%` }} />
    </div>
  )
}
