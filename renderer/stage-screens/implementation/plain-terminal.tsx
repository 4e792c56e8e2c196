/** The agent’s output as bare lines, until the terminal with its thread and composer is here. */
import type { ReactNode } from 'react'
import type { TrackerLine } from '../../../main/stages/build/phases/records'
import { Terminal as Kit, TerminalLine } from '../../ui/kit'

export interface TerminalProps {
  lines: readonly TrackerLine[]
  title: string
  meta: string | null
  live: boolean
  loading?: boolean
  after?: ReactNode
  footer?: ReactNode
  scrollKey?: unknown
  maximized?: boolean
  onToggleMaximize?: () => void
}

export const Terminal = ({ lines, title, meta, live }: TerminalProps) => (
  <Kit flush title={title} meta={meta} live={live} dot style={{ flex: 1 }}>
    {lines.map((line, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: lines only come behind the others
      <TerminalLine key={index}>{line.text}</TerminalLine>
    ))}
  </Kit>
)
