import type { JsonRecord } from '../checks.ts';
import type { AreaContract, Done } from '../contracts/area-contract.ts';

export interface DocumentsContract extends AreaContract {
  routes: {
    'GET /api/generated-images/:assetId': { result: Done };
  };
  execution: {
    generatedImage?: JsonRecord | null;
  };
}
