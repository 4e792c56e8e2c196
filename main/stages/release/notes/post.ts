// Tells the project's Slack channel what a release brings.

import { slack, slackMessages } from '../../../connectors'
import { about, type Failure, failureOf, messageOf, newFailure } from '../../../core/result'
import { recordUse } from '../../../integrations'
import { inWorkspace } from '../../../session'
import type { Stage10Memory } from '../memory'
import { store } from '../store'
import { productionUrl } from '../view/production'

/** After a release that was asked to. It never fails: the version is live, whoever hears of it. */
export async function postReleaseNotes(record: Stage10Memory, version: string): Promise<void> {
  const tell = (problem: string, cause?: Failure) => {
    record.error ??= about(cause ?? newFailure('not_posted', ''), `${version} is live, but ${problem}`)
    store.emit(record)
  }
  const body = record.notes?.body.trim()
  if (!body) return tell('there were no release notes to post to Slack.')
  const { name: projectName } = record.project
  const message = slackMessages.releaseNotesMessage({
    projectName,
    version,
    url: productionUrl(record),
    body,
    drafted: record.drafted,
  })
  const used = (use: Parameters<typeof recordUse>[1]) =>
    void inWorkspace(record.workspaceId, () => recordUse('slack', use)).catch(() => {})
  try {
    await slack.post(message)
    used({ ok: true })
  } catch (error) {
    tell(`the release notes couldn’t be posted to Slack: ${messageOf(error)}`, failureOf(error))
    used({ ok: false, message: messageOf(error), lasting: slack.isLasting(error) })
  }
}
