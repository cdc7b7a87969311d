import { type RuntimeArea, vacant } from '../area.ts';
import { noChatDocuments } from './chat-documents.ts';

export function create(): RuntimeArea {
  return {
    turn: { chatDocuments: noChatDocuments },
    routes: [
      { step: 5, name: 'documentLibrary', create: vacant },
      { step: 5, name: 'generatedImages', create: vacant },
    ],
  };
}
