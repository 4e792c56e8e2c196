// Confirms what a check before a release has asked: that it is meant so.

import { fail } from '../../../core/result'
import { shortHash } from '../../../deploy/steps/names'
import { newestRun } from '../../common/record'
import { refusedDeployer } from '../../common/reviewers'
import { noteAgreed } from '../preflight/agreed'
import { preflightItems } from '../preflight/rows'
import { eventChunk } from '../record/log'
import { store } from '../store'
import type { Answer } from './control'

/** `asks` names what the user was shown and confirms, as the row of the checklist has it: "stored shop-1 /app/uploads" */
export const confirm = (projectId: string, asks: unknown): Answer =>
  store.use(projectId, async record => {
    // The confirmation counts for all who release, so only those who may release can give it.
    const refused = await refusedDeployer()
    if (refused) return refused
    const row = preflightItems(record).find(each => each.asks !== null && each.asks === asks)
    if (!row?.asks) return fail('conflict', 'The checklist says something else by now. Look at it again.')

    noteAgreed(record, row.asks)
    // By the log, the confirmation counts on the others' computers as well.
    const run = newestRun(record)
    if (run) store.log(record, run, [eventChunk({ type: 'agreed', of: shortHash(row.asks) })])
    store.emit(record)
    return store.reply(record)
  })
