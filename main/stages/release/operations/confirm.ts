// What the checklist holds a release for until somebody says that it is meant so.

import { fail } from '../../../core/result'
import { shortHash } from '../../../deploy/steps/names'
import { newestRun } from '../../common/record'
import { refusedDeployer } from '../../common/reviewers'
import { noteAgreed } from '../preflight/agreed'
import { preflightItems } from '../preflight/rows'
import { eventChunk } from '../record/log'
import { store } from '../store'
import type { Answer } from './control'

export const confirm = (projectId: string, asks: unknown): Answer =>
  store.use(projectId, async r => {
    // The confirmation counts for whoever releases.
    const refused = await refusedDeployer()
    if (refused) return refused
    const row = preflightItems(r).find(each => each.asks !== null && each.asks === asks)
    if (!row?.asks) return fail('conflict', 'The checklist says something else by now. Look at it again.')
    noteAgreed(r, row.asks)
    const run = newestRun(r)
    if (run) store.log(r, run, [eventChunk({ type: 'agreed', of: shortHash(row.asks) })])
    store.emit(r)
    return store.reply(r)
  })
