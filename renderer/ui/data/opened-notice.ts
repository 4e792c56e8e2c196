/**
 * The notice that the user has pressed, until it is open. It is held outside the frame: it may be about another workspace,
 * and switching to that builds the frame anew.
 */
import type { InboxItem } from '../../../main/team/records'
import { sharedValue } from './shared-value'

export type OpenedNotice = Pick<InboxItem, 'open' | 'workspaceId'>

export const openedNotice = sharedValue<OpenedNotice | null>(null)
