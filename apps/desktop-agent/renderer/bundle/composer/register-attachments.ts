/*
 * Registers chat attachments alone, without the composer's other features.
 */
import { registerFeature } from '../core/registry.ts';
import { chatAttachments } from './page-attachments.ts';

registerFeature('chatAttachments', chatAttachments);
