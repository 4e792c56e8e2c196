// Saves the documents of stage 04 as artifacts, and lists what people have to look at before the next stage begins.

import type { Run } from '../../../session/records'
import { digestOfLong, uploadDocument } from '../../common/documents'
import { line } from '../../common/log'
import { coverage, DESCRIPTION, DESIGN, describeGap, type Stage04Memory } from './memory'
import type { ShownScreen } from './records'
import { store } from './store'

/**
 * Uploads design.pen and DESIGN.md where they differ from the newest versions, whoever has uploaded those. `design`: null when the uploaded
 * one stays.
 */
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
    const uploaded = record.artifacts[file] ?? null
    if (uploaded?.checksum === sha256) continue
    const artifact = await uploadDocument(record, uploaded, {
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
/** In characters. */
const LONGEST_REASON = 500

/** Why an automatic gate has to wait for a person: something isn't as it was asked for. */
export function holdReasons(record: Stage04Memory): string[] {
  const screens = record.inventory?.screens ?? []
  const reasonFor = (problem: string, hasProblem: (screen: ShownScreen) => boolean) => {
    const names = screens.filter(hasProblem).map(({ name }) => name)
    return names.length ? [`${problem}: ${names.join(', ')}`] : []
  }
  const reasons = [
    ...reasonFor('Not in the design', ({ found }) => !found),
    ...reasonFor('Nothing is drawn on', ({ doubt }) => doubt === 'empty'),
    ...reasonFor('No picture could be made of', ({ doubt }) => doubt === 'unseen'),
    ...reasonFor('Left unfinished', ({ doubt }) => doubt === 'unlisted'),
    ...coverage(record).gaps.map(gap => `Coverage gap: ${describeGap(record, gap, ' — ')}`),
  ].map(reason => reason.slice(0, LONGEST_REASON))
  if (reasons.length <= MOST_REASONS) return reasons
  const firstReasons = reasons.slice(0, MOST_REASONS - 1)
  return [...firstReasons, `and ${reasons.length - firstReasons.length} more coverage gaps`]
}
