/** Times that go on while they are looked at. They are components, so that nothing around them is drawn again. */
import { useNow } from '../../../ui/data'
import { duration, relativeTime } from '../../../ui/format'

export const Elapsed = ({ since }: { since: string }) => duration(useNow() - Date.parse(since))

export const Ago = ({ at }: { at: string }) => relativeTime(at, useNow({ everyMs: 30_000 }))
