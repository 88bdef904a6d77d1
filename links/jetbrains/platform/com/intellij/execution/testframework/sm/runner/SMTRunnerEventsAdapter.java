package com.intellij.execution.testframework.sm.runner;

public class SMTRunnerEventsAdapter implements SMTRunnerEventsListener {
  @Override
  public void onTestingStarted(SMTestProxy.SMRootTestProxy tests) {}

  @Override
  public void onTestingFinished(SMTestProxy.SMRootTestProxy tests) {}
}
