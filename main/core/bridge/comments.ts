// Comments on artifacts.

import type { ChangeRequestLink, NewComment } from '../../pipeline/comments/input'
import type { Comment, OpenComment } from '../../pipeline/records'
import type { Result } from '../result'
import { ask, channels, news } from './operations'

export const CommentsChannels = channels('comments:', {
  list: ask<(artifactId: string) => Result<Comment[]>>(),
  /** The comments that stand against an approval of the stage, since nobody has resolved them. */
  open: ask<(projectId: string, stageNumber: number) => Result<OpenComment[]>>(),
  create: ask<(artifactId: string, input: NewComment) => Result<Comment>>(),
  resolve: ask<(commentId: string, resolved: boolean) => Result<Comment>>(),
  remove: ask<(commentId: string, artifactId: string) => Result<null>>(),
  /** Notes that the comment was sent to a stage's agent as a change request. */
  markSent: ask<(commentId: string, link: ChangeRequestLink) => Result<Comment>>(),
  /** Something about the comments on this artifact has changed. */
  event: news<(artifactId: string) => void>(),
})
