/** What stood there before a deployment has changed it. Each can be put back any number of times. */
export type Change =
  /** The version that answered was stopped, since the next one needs its port. */
  | { kind: 'container'; name: string }
  /** The address was pointed elsewhere. Null: there was no proxy host yet. */
  | {
      kind: 'proxy'
      hostname: string
      id: number | null
      before: { forwardHost: string; forwardPort: number; certId: number | null } | null
      /** Where this deployment points it to: whatever else stands there by now is somebody else's. */
      now: { forwardHost: string; forwardPort: number }
    }
  /** Null: there was no such record. */
  | {
      kind: 'dns'
      zoneId: string
      name: string
      before: { type: string; content: string; proxied: boolean } | null
    }
  /** The address of a hosting service showed this deployment. */
  | { kind: 'alias'; alias: string; teamId: string | null; before: string | null }
