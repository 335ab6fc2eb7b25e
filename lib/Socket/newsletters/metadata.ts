import type { NewsletterCreateResult, NewsletterMetadata } from '../../Types/newsletter'
import { hasNonNullishProperty, trimUndefined } from '../../Utils/common/generics'

export function parseNewsletterCreateResponse(answer: NewsletterMetadata): NewsletterCreateResult {
  const { id, thread_metadata: thread, viewer_metadata: viewer } = answer
  const picture = thread?.picture ?? undefined
  return trimUndefined<NewsletterCreateResult>({
    id,
    name: thread?.name?.text ?? undefined,
    creation_time: integerIn(thread?.creation_time),
    description: thread?.description?.text ?? undefined,
    invite: thread?.invite ?? undefined,
    subscribers: integerIn(thread?.subscribers_count),
    verification: thread?.verification ?? undefined,
    picture: picture && trimUndefined({ id: picture.id ?? undefined, directPath: picture.direct_path ?? undefined }),
    mute_state: viewer?.mute ?? undefined,
  })
}

/** The gateway returns a newsletter either bare or wrapped in `result`. */
export function parseNewsletterMetadata(answer: unknown): NewsletterMetadata | null {
  if (hasNonNullishProperty(answer, 'id') && typeof answer.id === 'string') return answer as NewsletterMetadata
  const wrapped = hasNonNullishProperty(answer, 'result') ? answer.result : undefined
  return hasNonNullishProperty(wrapped, 'id') ? (wrapped as NewsletterMetadata) : null
}

function integerIn(text: string | null | undefined): number | undefined {
  const integer = Number.parseInt(text ?? '', 10)
  return Number.isNaN(integer) ? undefined : integer
}
