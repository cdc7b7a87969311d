/*
 * Wires the document features into the runtime: a service for other areas, the files of a chat
 * turn, the image executor and two routes. One image store and one classification cache are made
 * per call of `create` and shared by what is built below. The image route therefore gets the same
 * store that the executor and the service are given.
 */
import type { Runtime, RuntimeArea } from '../area.ts';
import { requestMissingPolicy } from '../hosted/access/ensure-hosted-access.ts';
import { decodeGeneratedImage } from '../hosted/ai/decode-generated-image.ts';
import { createActionPrompts } from '../planner/action-prompts.ts';
import { createChatDocuments } from './chat-documents.ts';
import type { Documents } from './contract.ts';
import { beginApplicationDraft } from './forms/application-draft.ts';
import { cachedFormClassifier, type InspectForm, inspectFormEvidence } from './forms/form-inspection.ts';
import { generateConversationImage } from './images/generate-image.ts';
import { createGeneratedImageRouteHandler, createImageAssets } from './images/image-assets.ts';
import { createDocumentLibraryRouteHandler } from './library/library-routes.ts';

export function create({ rootDir, productPolicy, ai }: Runtime): RuntimeArea<Documents> {
  const assets = createImageAssets(rootDir);
  // Made once, outside the functions that use it: a cache made for each inspection would never be
  // hit by the next.
  const classify = cachedFormClassifier(ai.classifyFormWithAI);
  const inspectForm: InspectForm = (evidence) => inspectFormEvidence(evidence, { classify });
  // Few plans have them, and the browser's part is large.
  const candidateSteps = async () =>
    (await import('./forms/candidate-steps.ts')).createCandidateSteps({
      rootDir,
      inspectForm,
      policy: productPolicy,
      extract: ai.extractPageEntitiesWithAI,
    });

  return {
    service: {
      inspectForm,
      beginApplicationDraft: (page) => beginApplicationDraft(rootDir, page, inspectForm),
      async keepPicture(imageBase64, mimeType) {
        // A picture that cannot be decoded gives null, while a failure to save a decoded one still
        // rejects.
        const image = await decodeGeneratedImage({ imageBase64, mimeType }).catch(() => null);
        if (!image) return null;
        const { bytes, width, height } = image;
        return { ...(await assets.saveGeneratedImageAsset(bytes)), width, height };
      },
      planSteps: {
        // The module is loaded when a candidate step first runs. Later calls reuse the loaded
        // module but build the steps anew, so nothing may be kept between steps inside them.
        fill_candidate_field: async (...step) => (await candidateSteps()).fillCandidateField(...step),
        upload_saved_resume: async (...step) => (await candidateSteps()).uploadSavedResume(...step),
      },
    },
    turn: { chatDocuments: createChatDocuments(rootDir, productPolicy) },
    executors: {
      generate_image: ({ parameters }) =>
        generateConversationImage(parameters, {
          generate: ai.generateImageWithAI,
          assets,
          prompts: createActionPrompts(productPolicy),
        }),
    },
    routes: [
      {
        step: 5,
        name: 'documentLibrary',
        create: ({ hostedServices }) =>
          createDocumentLibraryRouteHandler({
            rootDir,
            productPolicy,
            inspectForm,
            // Passed as a function, so that the policy is requested when the handler calls for it
            // and not when the route is created.
            requestPolicy: () => requestMissingPolicy(hostedServices, productPolicy),
          }),
      },
      { step: 5, name: 'generatedImages', create: () => createGeneratedImageRouteHandler(assets) },
    ],
  };
}
