# Listens to Python's own test runner, which Django uses as well.

import functools
import inspect
import os
import sys
import unittest

from plovin_report import Report

run_tests = unittest.TextTestRunner.run
add_success = unittest.TestResult.addSuccess


@functools.wraps(add_success)
def remember(self, test):
    # Python counts those that passed, and doesn't name them.
    self.__dict__.setdefault('plovin_passed', []).append(test)
    add_success(self, test)


@functools.wraps(run_tests)
def run(self, suite):
    if 'PLOVIN_REPORTS' not in os.environ:
        return run_tests(self, suite)
    report = Report('unittest', sys.version.split()[0])
    result = run_tests(self, suite)
    for test, text in result.failures + result.errors:
        report.add(file_of(test), name_of(test), 'failed', last_line(text), line_in(text, file_of(test)))
    for test in result.unexpectedSuccesses:
        report.add(file_of(test), name_of(test), 'failed', 'It passes, and is marked as one that fails.')
    for test, why in result.skipped:
        report.add(file_of(test), name_of(test), 'pending', why)
    for test in getattr(result, 'plovin_passed', []):
        report.add(file_of(test), name_of(test), 'passed')
    report.end()
    return result


def file_of(test):
    test = getattr(test, 'test_case', test)
    try:
        file = inspect.getsourcefile(type(test)) or ''
    except TypeError:
        return ''
    # A file that can't be imported is a test of Python's own.
    return '' if '/unittest/' in file.replace('\\', '/') else file


def name_of(test):
    return ' › '.join(test.id().split('.')[-2:])


def last_line(text):
    return text.strip().split('\n')[-1]


def line_in(text, file):
    """Where the failure passes through the test's own file."""
    parts = text.split('File "%s", line ' % file) if file else []
    return int(parts[-1].split(',')[0].split('\n')[0]) if len(parts) > 1 else None


unittest.TestResult.addSuccess = remember
unittest.TextTestRunner.run = run
