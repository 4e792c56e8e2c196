// What the checklist holds a release for until somebody says that it is meant so.

import { fail } from '../../../core/result'
import { noteAgreed } from '../preflight/agreed'
import { preflightItems } from '../preflight/rows'
import { store } from '../store'
import type { Answer } from './control'

export const confirm = (projectId: string, asks: unknown): Answer =>
  store.use(projectId, r => {
    const row = preflightItems(r).find(each => each.asks !== null && each.asks === asks)
    if (!row?.asks) return fail('conflict', 'The checklist says something else by now. Look at it again.')
    noteAgreed(r, row.asks)
    store.emit(r)
    return store.reply(r)
  })
