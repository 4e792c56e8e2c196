/** Times that stay right while they are looked at. Only these few letters are drawn again. */
import { useNow } from '../../../ui/data'
import { duration, relativeTime } from '../../../ui/format'

export const Elapsed = ({ since }: { since: string }) => duration(useNow() - Date.parse(since))

export const Ago = ({ at }: { at: string }) => relativeTime(at, useNow({ everyMs: 30_000 }))
