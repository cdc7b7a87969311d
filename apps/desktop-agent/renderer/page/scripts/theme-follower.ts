import { followSystemTheme } from '../preferences/theme-follower.ts';

followSystemTheme(window);
