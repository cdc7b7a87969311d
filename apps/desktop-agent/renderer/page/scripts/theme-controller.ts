import { createThemeController } from '../preferences/theme-controller.ts';
import { publish } from '../publish.ts';

publish('OrvanTheme', createThemeController(window));
