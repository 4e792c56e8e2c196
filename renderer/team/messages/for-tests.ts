/**
 * What the people of the example workspace write to each other: three conversations. It answers as the service does,
 * remembers what is sent, and lets the others write.
 */
import type { Result } from '../../../main/core/result'
import type {
  ConversationTarget,
  FileAttachment,
  MessageAttachment,
  MessageQuery,
  NewAttachment,
  NewMessage,
  PickedFile,
  TeamConversation,
  TeamMember,
  TeamMessage,
  TeamProject,
} from '../../../main/team/records'
import { ok, refused } from '../../for-tests/project-screen'
import {
  AIKO,
  ago,
  DAY,
  JONAS,
  MAXIMILIANE,
  MEMBERS,
  MINUTE,
  overviewOf,
  SAMUEL,
  TIDEWATCH,
  WAREHOUSE,
  YOU,
} from '../common/for-tests'

/**
 * `btoa` throws on characters beyond Latin-1, so the drawing has to do without them.
 */
export const PICTURE = `data:image/svg+xml;base64,${btoa(
  '<svg xmlns="http://www.w3.org/2000/svg" width="640" height="400"><rect width="640" height="400" fill="#1d4ed8"/></svg>',
)}`

/**
 * Stages are numbered from 1 and the array from 0: `place(TIDEWATCH, 2)` reads `stages[1]`. A
 * number without a stage throws here.
 */
const place = ({ id, name, stages }: TeamProject, number: number) => ({
  projectId: id,
  projectName: name,
  stageNumber: number,
  stageName: stages[number - 1]!.name,
})

/** One of each kind, and those that are hard to fit in. */
export const ATTACHMENTS = {
  artifact: {
    kind: 'artifact',
    artifactId: 'art_product',
    ...place(TIDEWATCH, 2),
    fileName: 'PRODUCT.md',
    version: 3,
    note: 'The risks are new.',
  },
  stage: { kind: 'stage', ...place(TIDEWATCH, 2), stageStatus: 'needs_review', note: null },
  failed: {
    kind: 'stage',
    ...place(WAREHOUSE, 8),
    stageStatus: 'failed',
    note: 'The smoke test got no answer from the label printer, though it did on Friday.',
  },
  picture: {
    kind: 'file',
    fileId: 'blob_harbour',
    name: 'harbour at four.png',
    contentType: 'image/png',
    sizeBytes: 2_400_000,
  },
  file: {
    kind: 'file',
    fileId: 'blob_storm',
    name: 'storm-site-0400.json',
    contentType: 'application/json',
    sizeBytes: 12_288,
  },
  longName: {
    kind: 'file',
    fileId: 'blob_long',
    name: `${'warehouse-returns-and-label-printing-'.repeat(4)}final.pdf`,
    contentType: 'application/pdf',
    sizeBytes: 20_971_520,
  },
} as const satisfies Record<string, MessageAttachment>

/**
 * What is needed to make a message: who, what, and any number of attachments after it.
 */
type Said = [author: TeamMember, text: string, ...attachments: MessageAttachment[]]

/** The newest last. They fill sixty messages over three days, some of them within a minute of each other. */
const SAID: Said[] = [
  [AIKO, 'The harbour office in Sund called. They have two gates, and both of them have a duty officer.'],
  [AIKO, 'I told them the first version knows one gate, and that we call them in May.'],
  [YOU, 'Good. Two gates would be another screen.'],
  [MAXIMILIANE, '👍'],
  [
    JONAS,
    'What the log says:\n\n```\nGET /storm 503 after 30.0 s\nretry 2 of 3\n```\n\nand then **nothing** until https://status.halden.example/incidents/2026-03-05?from=0400&to=0430#storm-site says it is back.',
  ],
  [SAMUEL, 'This is how the quay looks.', ATTACHMENTS.picture],
  [YOU, '', ATTACHMENTS.longName],
  [
    MAXIMILIANE,
    `${'I have read the whole list and would leave out everything that a boat owner can do for themselves. '.repeat(6)}Donaudampfschifffahrtselektrizitätenhauptbetriebswerkbauunterbeamtengesellschaft`,
    ATTACHMENTS.artifact,
    ATTACHMENTS.failed,
  ],
  [
    JONAS,
    '@Ines Moreau the feature list is ready. I left the boat owners out, as agreed. Can you look at it before three?',
    ATTACHMENTS.stage,
  ],
  [YOU, 'On it. Does the storm site answer again? The check failed twice last night.'],
  [AIKO, 'It answers again, in a new format. This is what it sent at four.', ATTACHMENTS.file],
  [AIKO, 'Thursday works for me.'],
]

/**
 * Both the id and the cursor come from `number`, so a test can foretell them: the third message of
 * `cnv_x` is `msg_cnv_x_3`, with the cursor "3". Only a mention of YOU is noticed. `more` is
 * spread last and wins over everything before it.
 */
const messageOf = (
  conversationId: string,
  number: number,
  [author, text, ...attachments]: Said,
  createdAt: string,
  more: Partial<TeamMessage> = {},
): TeamMessage => ({
  id: `msg_${conversationId}_${number}`,
  conversationId,
  kind: 'text',
  authorId: author.id,
  authorName: author.displayName,
  text,
  attachments,
  mentions: text.includes(`@${YOU.displayName}`) ? [YOU.id] : [],
  event: null,
  clientId: null,
  createdAt,
  cursor: String(number),
  ...more,
})

/**
 * Goes through the twelve entries of SAID five times, so the newest message is the last entry,
 * "Thursday works for me."
 */
const sixty = (conversationId: string) =>
  Array.from({ length: 60 }, (_, index) => {
    // Counts the messages that are still to come, twenty to a day and three minutes apart. The
    // first has 59 left: 2 days and 19 * 3 = 57 minutes ago. The fortieth has 20 left, exactly one
    // day ago, and the last has 0 left, which is now.
    const left = 59 - index
    const at = ago(Math.floor(left / 20) * DAY + (left % 20) * 3 * MINUTE)
    return messageOf(conversationId, index + 1, SAID[index % SAID.length]!, at)
  })

/**
 * A direct conversation with nothing in it. Callers override what differs.
 */
const conversationOf = (more: Partial<TeamConversation>): TeamConversation => ({
  id: 'cnv_new',
  kind: 'direct',
  title: '',
  memberId: null,
  project: null,
  unreadCount: 0,
  updatedAt: ago(0),
  lastMessage: null,
  ...more,
})

/**
 * The id follows from the member's id, so that `team:open` recognises a conversation that exists
 * already.
 */
const withMember = ({ id, displayName }: TeamMember, more: Partial<TeamConversation> = {}) =>
  conversationOf({ id: `cnv_${id}`, title: displayName, memberId: id, ...more })
const aboutProject = ({ id, name, repository }: TeamProject, more: Partial<TeamConversation> = {}) =>
  conversationOf({
    id: `cnv_${id}`,
    kind: 'project',
    title: name,
    project: { id, name, repository },
    ...more,
  })

export const ABOUT_TIDEWATCH = aboutProject(TIDEWATCH)
/**
 * The count fits the last two messages that `exampleTeam` gives to Jonas.
 */
export const WITH_JONAS = withMember(JONAS, { unreadCount: 2 })
/** Nothing has been said yet. */
export const WITH_MAXIMILIANE = withMember(MAXIMILIANE, { updatedAt: ago(3 * DAY) })

/**
 * One file that can be attached, and one that is over the size limit of the composer.
 */
const PICKED: PickedFile[] = [
  { token: 'pick_picture', name: 'quay.png', sizeBytes: 640_000, contentType: 'image/png' },
  {
    token: 'pick_large',
    name: 'harbour tour.mp4',
    sizeBytes: 90_000_000,
    contentType: 'application/octet-stream',
  },
]

/** A new one for each test. `answers` go to `openProjectScreen` or `resetBridge`. */
export function exampleTeam() {
  // Messages by conversation id, oldest first. A conversation without an entry, such as the one
  // with Maximiliane, counts as empty.
  const said = new Map([
    [ABOUT_TIDEWATCH.id, sixty(ABOUT_TIDEWATCH.id)],
    [
      WITH_JONAS.id,
      [
        messageOf(WITH_JONAS.id, 1, [YOU, 'Is the label printer back?'], ago(50 * MINUTE)),
        messageOf(WITH_JONAS.id, 2, [JONAS, 'Not yet.'], ago(31 * MINUTE)),
        messageOf(WITH_JONAS.id, 3, [JONAS, 'The smoke test got no answer.'], ago(30 * MINUTE)),
      ],
    ],
  ])
  // Copies, because `keep` and `team:read` change `unreadCount` in place. Without them, one test's
  // changes would reach the next through the shared constants.
  const conversations = [ABOUT_TIDEWATCH, WITH_JONAS, WITH_MAXIMILIANE].map(each => ({ ...each }))
  const typing: { displayName: string }[] = []

  const messagesOf = (id: string) => said.get(id) ?? []
  // The last message and the time are worked out from `said` whenever a conversation is handed
  // out, so `keep` needn't update them. Only `unreadCount` is stored in the conversation itself.
  const shown = (conversation: TeamConversation): TeamConversation => {
    const last = messagesOf(conversation.id).at(-1)
    if (!last) return conversation
    const { id, kind, authorId, authorName, text, createdAt } = last
    const preview = text || 'Shared an attachment'
    const lastMessage = { id, kind, authorId, authorName, preview, createdAt }
    return { ...conversation, lastMessage, updatedAt: createdAt }
  }
  // Runs `then` only if the conversation exists. The answers that go through it refuse an unknown
  // id in the same way.
  const find = <T>(id: string, then: (conversation: TeamConversation) => T): Result<T> => {
    const found = conversations.find(each => each.id === id)
    return found ? ok(then(found)) : refused('This conversation doesn’t exist.', 'not_found')
  }

  /** Somebody writes, and this computer learns of it with its next question. */
  function say(
    author: TeamMember,
    conversationId: string,
    text: string,
    ...attachments: MessageAttachment[]
  ) {
    return keep([author, text, ...attachments], conversationId)
  }
  // Used for what others say and for what the user sends. `team:send` first looks for a message
  // with the same `clientId` and calls this only if there is none, so a repeated send gets the
  // kept message back instead of a second one.
  function keep(one: Said, conversationId: string, more: Partial<TeamMessage> = {}) {
    const before = messagesOf(conversationId)
    // Messages are never removed, so the length plus one is a fresh number, and the cursors rise
    // without gaps.
    const message = messageOf(conversationId, before.length + 1, one, ago(0), more)
    said.set(conversationId, [...before, message])
    const conversation = conversations.find(({ id }) => id === conversationId)
    // Compares the object itself, so the user's own messages, which are kept with YOU, don't count
    // as unread.
    if (conversation && one[0] !== YOU) conversation.unreadCount++
    return message
  }

  const answers = {
    'team:overview': () => ok(overviewOf()),
    'team:member': (id: string) => {
      const member = MEMBERS.find(each => each.id === id)
      return member ? ok(member) : refused('This member doesn’t exist.', 'not_found')
    },
    'team:conversations': () =>
      ok(conversations.map(shown).sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))),
    'team:conversation': (id: string) => find(id, shown),
    'team:open': (target: ConversationTarget) => {
      const member = 'memberId' in target && MEMBERS.find(({ id }) => id === target.memberId)
      const project = 'projectId' in target && overviewOf().projects.find(({ id }) => id === target.projectId)
      // A member goes before a project. If neither is found, there is nothing to open.
      const wanted = member ? withMember(member) : project ? aboutProject(project) : null
      if (!wanted) return refused('This member doesn’t exist.', 'not_found')
      // If the conversation is there already, the new object is dropped, and `find` answers with
      // the old one and its unread count.
      if (!conversations.some(({ id }) => id === wanted.id)) conversations.push(wanted)
      return find(wanted.id, shown)
    },
    'team:messages': (id: string, { limit = 50, before, after }: MessageQuery = {}) =>
      find(id, () => {
        const all = messagesOf(id)
        // `before` wins if both are given. Cursors are compared as numbers, since as strings "10"
        // would come before "9".
        const newer = after && !before ? all.filter(({ cursor }) => Number(cursor) > Number(after)) : null
        const older = all.filter(({ cursor }) => !before || Number(cursor) < Number(before))
        // Going forward takes the oldest of the newer messages, going back the newest of the older
        // ones. Of 60 messages, the default limit of 50 gives 11 to 60 with the next cursor "11",
        // and asking before "11" gives 1 to 10.
        const messages = newer?.slice(0, limit) ?? older.slice(-limit)
        // With `after`, this is true as soon as one newer message exists, even if the answer holds
        // them all. Without it, it means that older ones were left out.
        const hasMore = newer ? newer.length > 0 : older.length > limit
        // `typing` is copied, so a later push by a test doesn't change an answer that was already
        // given.
        return { messages, hasMore, nextCursor: hasMore ? messages[0]!.cursor : null, typing: [...typing] }
      }),
    'team:send': (id: string, { text, attachments, clientId }: NewMessage) =>
      find(
        id,
        () =>
          messagesOf(id).find(message => message.clientId === clientId) ??
          keep([YOU, text.trim(), ...attachments.map(stored)], id, { clientId }),
      ),
    'team:read': (id: string) =>
      find(id, conversation => {
        conversation.unreadCount = 0
      }),
    'team:typing': () => {},
    'team:viewing': () => {},
    'team:presence': () => {},
    'team:pick-files': () => PICKED,
    'team:upload': (token: string) => {
      const pick = PICKED.find(each => each.token === token)
      if (!pick) return refused('Pick the file again.', 'validation_failed')
      const { name, contentType, sizeBytes } = pick
      return ok<FileAttachment>({ kind: 'file', fileId: `blob_${token}`, name, contentType, sizeBytes })
    },
    'team:save-file': (_: string, { name }: Pick<FileAttachment, 'name'>) => ok(`~/Downloads/${name}`),
    'team:file-preview': () => ok(PICTURE),
  }
  // The three share the same lists: what a test does with `say` or pushes to `typing` shows in the
  // next answer.
  return { answers, say, typing }
}

/** What the service adds to what was sent. */
function stored(sent: NewAttachment): MessageAttachment {
  // A file was described in full by `team:upload`, so nothing has to be added.
  if (sent.kind === 'file') return sent
  const { note = null } = sent
  // Only the version and the note come from what was sent. The rest, the id included, is that of
  // the example artifact.
  if (sent.kind === 'artifact') return { ...ATTACHMENTS.artifact, version: sent.version ?? null, note }
  // A project that isn't in the overview is replaced by Tidewatch.
  const project = overviewOf().projects.find(({ id }) => id === sent.projectId) ?? TIDEWATCH
  const { status } = project.stages[sent.stageNumber - 1]!
  return { kind: 'stage', ...place(project, sent.stageNumber), stageStatus: status, note }
}
