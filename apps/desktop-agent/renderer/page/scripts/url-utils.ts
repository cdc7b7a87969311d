import { publish } from '../publish.ts';
import * as operations from '../url-utils.ts';

publish('OrvanUrlUtils', { ...operations });
