// Comments on artifacts.

import type { ChangeRequestLink, NewComment } from '../../pipeline/comments/input'
import type { Comment } from '../../pipeline/records'
import type { Result } from '../result'

export const CommentsChannels = {
  list: 'comments:list',
  create: 'comments:create',
  resolve: 'comments:resolve',
  remove: 'comments:remove',
  markSent: 'comments:mark-sent',
  event: 'comments:event',
} as const

export interface CommentsRequests {
  'comments:list': (artifactId: string) => Result<Comment[]>
  'comments:create': (artifactId: string, input: NewComment) => Result<Comment>
  'comments:resolve': (commentId: string, resolved: boolean) => Result<Comment>
  'comments:remove': (commentId: string, artifactId: string) => Result<null>
  'comments:mark-sent': (commentId: string, link: ChangeRequestLink) => Result<Comment>
}

export interface CommentsPushes {
  'comments:event': (artifactId: string) => void
}
