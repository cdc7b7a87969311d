import { publish } from '../publish.ts';
import { ServiceExecutionRecovery } from '../turns/service-execution-recovery.ts';

publish('OrvanServiceExecutionRecovery', { ServiceExecutionRecovery });
