/** The predefined label colours. */
export enum LabelColor {
  Color1 = 0,
  Color2,
  Color3,
  Color4,
  Color5,
  Color6,
  Color7,
  Color8,
  Color9,
  Color10,
  Color11,
  Color12,
  Color13,
  Color14,
  Color15,
  Color16,
  Color17,
  Color18,
  Color19,
  Color20,
}

export interface Label {
  id: string
  name: string
  color: number
  deleted: boolean
  predefinedId?: string
}

/** What a label is attached to. The value is also the first element of the association's app-state index. */
export const LabelAssociationType = { Chat: 'label_jid', Message: 'label_message' } as const
export type LabelAssociationType = (typeof LabelAssociationType)[keyof typeof LabelAssociationType]

export type LabelAssociation =
  | { type: typeof LabelAssociationType.Chat; chatId: string; labelId: string }
  | { type: typeof LabelAssociationType.Message; chatId: string; messageId: string; labelId: string }
