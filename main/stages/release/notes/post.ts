// Tells the project's Slack channel what a release brings.

import { slack, slackMessages } from '../../../connectors'
import { about, type Failure, failureOf, messageOf, newFailure } from '../../../core/result'
import { recordUse } from '../../../integrations'
import { inWorkspace } from '../../../session'
import type { Stage10Memory } from '../memory'
import { store } from '../store'
import { productionUrl } from '../view/production'

/**
 * Posts the notes after a release. Never throws: when it doesn't work, the version is live all the same, and the stage says what went
 * wrong.
 */
export async function postReleaseNotes(record: Stage10Memory, version: string): Promise<void> {
  const showProblem = (problem: string, cause?: Failure) => {
    record.error ??= about(cause ?? newFailure('not_posted', ''), `${version} is live, but ${problem}`)
    store.emit(record)
  }

  const body = record.notes?.body.trim()
  if (!body) return showProblem('there were no release notes to post to Slack.')

  const { name: projectName } = record.project
  const message = slackMessages.releaseNotesMessage({
    projectName,
    version,
    url: productionUrl(record),
    body,
    drafted: record.drafted,
  })
  const noteUse = (use: Parameters<typeof recordUse>[1]) =>
    void inWorkspace(record.workspaceId, () => recordUse('slack', use)).catch(() => {})
  try {
    await slack.post(message)
    noteUse({ ok: true })
  } catch (error) {
    showProblem(`the release notes couldn’t be posted to Slack: ${messageOf(error)}`, failureOf(error))
    noteUse({ ok: false, message: messageOf(error), lasting: slack.isLasting(error) })
  }
}
