/** A duration that grows while it is looked at. Only these few letters are drawn again each second. */
import { useNow } from '../../ui/data'
import { duration } from '../../ui/format'

export const Elapsed = ({ since }: { since: string }) => duration(useNow() - Date.parse(since))
