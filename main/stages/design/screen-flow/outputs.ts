// What stage 04 hands on: its documents as artifacts, and the gaps that people have to know of.

import type { Run } from '../../../session/records'
import { digestOfLong, upload } from '../../common/documents'
import { line } from '../../common/log'
import { coverage, DESCRIPTION, DESIGN, describeGap, type Stage04Memory } from './memory'
import type { ShownScreen } from './records'
import { store } from './store'

/** Uploads what differs from the newest versions, also when those are somebody else's. `design`: null when it stays. */
export async function saveOutputs(
  record: Stage04Memory,
  run: Run,
  design: string | Uint8Array | null,
  note: string,
): Promise<void> {
  const outputs = [
    { file: DESIGN, content: design, type: 'application/json' },
    { file: DESCRIPTION, content: record.description, type: 'text/markdown' },
  ]
  for (const { file, content, type } of outputs) {
    if (content === null) continue
    const sha256 = await digestOfLong(content)
    const known = record.artifacts[file] ?? null
    if (known?.checksum === sha256) continue
    const artifact = await upload(record, known, {
      file,
      content,
      isLong: file === DESIGN,
      type,
      note,
      run,
    })
    record.artifacts = { ...record.artifacts, [file]: artifact }
    const { id: artifactId, currentVersion: version } = artifact
    const bytes = Buffer.byteLength(content)
    store.log(record, run, [line.event({ type: 'artifact', file, artifactId, version, sha256, bytes })])
  }
}

const MOST_REASONS = 10
const LONGEST_REASON = 500

/** Why a gate mustn't open by itself. */
export function holdReasons(record: Stage04Memory): string[] {
  const screens = record.inventory?.screens ?? []
  const told = (what: string, held: (screen: ShownScreen) => boolean) => {
    const names = screens.filter(held).map(({ name }) => name)
    return names.length ? [`${what}: ${names.join(', ')}`] : []
  }
  const reasons = [
    ...told('Not in the design', ({ found }) => !found),
    ...told('Nothing is drawn on', ({ doubt }) => doubt === 'empty'),
    ...told('No picture could be made of', ({ doubt }) => doubt === 'unseen'),
    ...told('Left unfinished', ({ doubt }) => doubt === 'unlisted'),
    ...coverage(record).gaps.map(gap => `Coverage gap: ${describeGap(record, gap, ' — ')}`),
  ].map(reason => reason.slice(0, LONGEST_REASON))
  if (reasons.length <= MOST_REASONS) return reasons
  const shown = reasons.slice(0, MOST_REASONS - 1)
  return [...shown, `and ${reasons.length - shown.length} more coverage gaps`]
}
