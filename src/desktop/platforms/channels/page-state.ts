import type { UploadPageState } from '../engine/page-publisher.ts'

/** 视频号's page for posts as a look at it found it. */
export interface ChannelsPageState extends UploadPageState {
  smsVerificationRequired: boolean
  /** Something lies over the form that wants an answer. */
  blockingDialog: boolean
  titleCount: number
  title: string
  descriptionCount: number
  description: string
  uploading: boolean
  /** Of the way up, where the page says it. */
  percent?: number
  /** The platform has it all, and works on it. */
  processing: boolean
  /** The platform has the video, and its form goes on with that. */
  uploaded: boolean
  cover: CoverState
}

export interface CoverState {
  /** Stands for the one picture that the form shows; empty when there is none, or more than one. */
  preview: string
  /** The way into the cover's editor is there and free. */
  pickerReady: boolean
  /** What is open: the editor, or the frame over it that cuts a picture. */
  editor: boolean
  crop: boolean
  /** The page wants a cover for its wide card, too. */
  asksForMore: boolean
  inputCount: number
  /** Stands for the picture that was given to the editor. */
  given: string
}
