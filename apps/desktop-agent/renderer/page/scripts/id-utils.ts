import * as operations from '../id-utils.ts';
import { publish } from '../publish.ts';

publish('OrvanIdUtils', { ...operations });
